#include "traversal/markup_map.h"

#include <charconv>
#include <optional>
#include <set>

#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "traversal/edge_items.h"
#include "traversal/references.h"

namespace kvn {
namespace {

using kernel::As;
using kernel::Entity;
using kernel::ProductOccurrence;

class Mapper {
 public:
  Mapper(const kernel::ModelFile& model, const EdgeItems& edge_items)
      : names_(model), finder_(names_), edge_items_(edge_items) {}

  // Markups and views are shared by the places of their part, so they tell of the first.
  NotedReferences Note() {
    std::set<const Entity*> seen;
    for (const auto& node : names_.nodes()) {
      Entity* const entity = node.entity.get();
      if (!kernel::Is<kernel::Markup>(entity) && !kernel::Is<kernel::View>(entity)) continue;
      if (!seen.insert(entity).second) continue;
      if (auto* markup = As<kernel::Markup>(entity)) NoteMarkup(*markup, node.father.get());
      else NoteView(*As<kernel::View>(entity), node.father.get());
    }
    return noted_;
  }

 private:
  void NoteMarkup(kernel::Markup& markup, const ProductOccurrence* father) {
    for (const auto& link : markup.linked_items) {
      const Reference reference = finder_.Find(*link, father);
      if (reference.edge.empty()) Note(markup, reference, "");
      else if (const auto item = edge_items_.find(link.get()); item != edge_items_.end())
        Note(markup, {.entity = item->second}, "");
    }
  }

  void NoteView(kernel::View& view, const ProductOccurrence* father) {
    std::set<std::tuple<const Entity*, int, uint16_t>> known;
    for (const auto& link : view.linked_items) {
      const uint16_t style = link->graphics() ? link->graphics()->style : kernel::Graphics::kNone;
      const Reference reference = finder_.Find(*link, father);
      if (reference.edge.empty() && known.emplace(reference.entity, reference.face, style).second)
        Note(view, reference, ColorText(style));
    }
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
  void Note(Entity& owner, const Reference& reference, const std::string& color) {
    const size_t number = noted_.count++;
    if (!reference.entity) return;
    const kernel::NodeNames::Node* node = names_.Find(*reference.entity, reference.occurrence);
    if (!node) node = names_.Find(*reference.entity);
    if (!node) return;
    std::string value = node->name;
    if (reference.face != -1 || !color.empty()) value += ',' + std::to_string(reference.face) + color;
    owner.AddAttribute("PDF Referenced Item ID " + std::to_string(number), value);
  }

  const kernel::NodeNames names_;
  const ReferenceFinder finder_;
  const EdgeItems& edge_items_;
  NotedReferences noted_;
};

}  // namespace

NotedReferences NoteReferences(kernel::ModelFile& model, bool with_edge_items) {
  const EdgeItems edge_items = with_edge_items ? AddEdgeItems(model) : EdgeItems();
  return Mapper(model, edge_items).Note();
}

}  // namespace kvn
