#include "traversal/markup_map.h"

#include <charconv>
#include <optional>
#include <set>
#include <unordered_map>

#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/product_occurrence.h"

namespace kvn {
namespace {

using kernel::As;
using kernel::Entity;
using kernel::Is;
using kernel::MarkupLinkedItem;
using kernel::ProductOccurrence;

// A node of the scene, or one of its faces.
struct Referenced {
  const Entity* entity = nullptr;
  int face = -1;
};

class Mapper {
 public:
  explicit Mapper(const kernel::NodeNames& names) : names_(names) {
    for (const auto& node : names.nodes()) {
      const Entity* const entity = node.entity.get();
      if (const auto* brep = As<kernel::BrepModel>(entity)) bodies_.try_emplace(brep->brep.get(), brep);
      for (const auto* used = As<ProductOccurrence>(entity); used; used = used->prototype())
        if (!users_.try_emplace(used, As<ProductOccurrence>(entity)).second) break;
    }
  }

  NotedReferences Note() {
    for (const auto& node : names_.nodes()) {
      if (auto* markup = As<kernel::Markup>(node.entity.get())) NoteMarkup(*markup, node.father.get());
      else if (auto* view = As<kernel::View>(node.entity.get())) NoteView(*view, node.father.get());
    }
    return noted_;
  }

 private:
  // A markup is shared by the places of its part, so it tells of the first.
  void NoteMarkup(kernel::Markup& markup, const ProductOccurrence* father) {
    if (!seen_.insert(&markup).second) return;
    for (const auto& link : markup.linked_items)
      if (const auto item = ItemOf(*link)) Note(markup, NameOf(*item, *link, father), item->face, "");
  }

  void NoteView(kernel::View& view, const ProductOccurrence* father) {
    if (!seen_.insert(&view).second) return;
    std::set<std::tuple<const Entity*, int, uint16_t>> known;
    for (const auto& link : view.linked_items) {
      const uint16_t style = link->graphics() ? link->graphics()->style : kernel::Graphics::kNone;
      const auto item = ItemOf(*link);
      if (item && known.emplace(item->entity, item->face, style).second)
        Note(view, NameOf(*item, *link, father), item->face, ColorText(style));
    }
  }

  // Nothing for edges and vertices.
  std::optional<Referenced> ItemOf(const MarkupLinkedItem& link) const {
    const kernel::Object* const target = link.target();
    if (const auto* topology = As<kernel::ReferenceOnTopology>(target)) {
      const auto body = bodies_.find(topology->brep.get());
      const bool is_face = topology->item_kind == kernel::Kind::Face;
      if (body == bodies_.end() || (!is_face && !topology->indices.empty())) return {};
      return Referenced{body->second, is_face && !topology->indices.empty() ? int(topology->indices[0]) : -1};
    }
    if (const auto* axis = As<kernel::ReferenceOnCsysItem>(target)) return Referenced{axis->coordinate_system.get()};
    if (link.mesh_piece != MarkupLinkedItem::None) {
      if (link.mesh_piece != MarkupLinkedItem::Face || link.indices.empty()) return {};
      return Referenced{As<Entity>(target), static_cast<int>(link.indices[0])};
    }
    return Referenced{As<Entity>(target)};
  }

  // Null when no node of the scene shows it.
  const std::string* NameOf(const Referenced& item, const MarkupLinkedItem& link,
                            const ProductOccurrence* father) const {
    if (!item.entity) return nullptr;
    // Links may name the prototype of the occurrence that is meant.
    if (const auto* stated = As<ProductOccurrence>(link.occurrence.get())) {
      const auto user = users_.find(stated);
      father = user == users_.end() ? stated : user->second;
    }
    const kernel::NodeNames::Node* node = names_.Find(*item.entity, father);
    if (!node) node = names_.Find(*item.entity);
    return node ? &node->name : nullptr;
  }

  std::string ColorText(uint16_t style) {
    const kernel::Style* const values = kernel::Tables().StyleAt(style);
    const std::optional<kernel::Color> color = values ? kernel::ColorOf(*values) : std::nullopt;
    if (color) noted_.have_colors = true;
    const kernel::Color shown = color.value_or(kernel::Color{-1, -1, -1});
    std::string text;
    for (const float channel : {shown.red, shown.green, shown.blue}) {
      char number[64];
      const auto end = std::to_chars(number, std::end(number), channel, std::chars_format::fixed, 6);
      text.append(",").append(number, end.ptr);
    }
    return text;
  }

  // Things are counted through the whole model, whether they have a name or not.
  void Note(Entity& owner, const std::string* name, int face, const std::string& color) {
    const size_t number = noted_.count++;
    if (!name) return;
    std::string value = *name;
    if (face != -1 || !color.empty()) value += ',' + std::to_string(face) + color;
    owner.AddAttribute("PDF Referenced Item ID " + std::to_string(number), value);
  }

  const kernel::NodeNames& names_;
  std::unordered_map<const kernel::BrepData*, const Entity*> bodies_;
  std::unordered_map<const ProductOccurrence*, const ProductOccurrence*> users_;  // the first of each prototype
  std::set<const Entity*> seen_;
  NotedReferences noted_;
};

}  // namespace

NotedReferences NoteReferences(const kernel::NodeNames& names) { return Mapper(names).Note(); }

}  // namespace kvn
