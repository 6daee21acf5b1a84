#include "kernel/walk/markup_map.h"

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <ranges>
#include <set>

#include "base/report.h"
#include "base/text.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/view.h"
#include "kernel/walk/edge_items.h"
#include "kernel/walk/link_targets.h"
#include "kernel/walk/markup_meaning.h"

namespace kvn::kernel {
namespace {

constexpr const char *kItem = "PDF Referenced Item ID ", *kAssociated = "PDF Associated Item ID ",
                     *kDatum = "PDF Referenced Datum ID ";

class Mapper {
 public:
  Mapper(const ModelFile& model, const EdgeItems& edge_items, const NoteOptions& options)
      : model_(model), names_(model), finder_(names_), edge_items_(edge_items), options_(options) {}

  // Markups and views are shared by the places of their part, so they tell of the first.
  ReferenceNotes Note() {
    std::set<const Entity*> seen;
    for (const auto& node : names_.nodes()) {
      Entity* const entity = node.entity.get();
      if (!Is<Markup>(entity) && !Is<View>(entity)) continue;
      if (!seen.insert(entity).second) continue;
      if (!entity->attributes().empty()) std::erase_if(entity->EditAttributes(), IsNote);  // from an earlier call
      Owner& owner = owners_.emplace_back(Owner{*entity, node});
      if (auto* markup = As<Markup>(entity)) {
        if (options_.meaning) NoteMeaning(*markup, owner);
        NoteMarkup(*markup, owner);
      } else {
        NoteView(*As<View>(entity), owner);
      }
    }
    if (options_.meaning)
      for (const Owner& owner : owners_) {
        NoteAssociated(owner);
        NoteDatums(owner);
      }
    if (left_out_)
      Report(Severity::Warning, "More than 50 markups are about the same thing: each is highlighted with 50 others");
    return noted_;
  }

 private:
  using Node = NodeNames::Node;
  using Place = std::pair<const Node*, int>;  // a node, null when the scene doesn't show the thing, and its face or -1

  struct Owner {
    Entity& entity;
    const Node& node;
    std::vector<Place> references{};
    std::vector<std::string> datums{};  // labels of those that it names
  };

  static bool IsNote(const Ref<Attribute>& attribute) {
    const std::string title = kernel::TextOf(attribute->title);
    return std::ranges::any_of(std::array{kItem, kAssociated, kDatum},
                               [&](auto note) { return title.starts_with(note); });
  }

  void NoteMeaning(Markup& markup, Owner& owner) {
    MarkupMeaning meaning(markup, model_);
    meaning.AddTo(markup);
    owner.datums = std::move(meaning.datums);
    if (const auto* datum = As<DatumMarkup>(&markup); datum && !datum->upper_text.empty())
      datums_[datum->upper_text].push_back(&owner);
  }

  void NoteMarkup(Markup& markup, Owner& owner) {
    for (const auto& link : markup.linked_items) {
      const Reference reference = finder_.Find(*link, owner.node.father.get());
      if (!reference.edge.empty() && !options_.edge_items) continue;
      const auto item = edge_items_.find(link.get());
      Note(owner, item == edge_items_.end() ? reference : Reference{.entity = item->second}, "");
    }
  }

  void NoteView(View& view, Owner& owner) {
    std::set<std::tuple<const Entity*, int, uint16_t>> known;
    for (const auto& link : view.linked_items) {
      const uint16_t style = link->graphics() ? link->graphics()->style : Graphics::kNone;
      const Reference reference = finder_.Find(*link, owner.node.father.get());
      if (reference.edge.empty() && known.emplace(reference.entity, reference.face, style).second)
        Note(owner, reference, ColorText(style));
    }
  }

  std::string ColorText(uint16_t style) {
    const Style* const values = Tables().StyleAt(style);
    const std::optional<Color> color = values ? ColorOf(*values) : std::nullopt;
    if (color) noted_.have_colors = true;
    const Color shown = color.value_or(Color{-1, -1, -1});
    std::string text;
    for (const float channel : {shown.red, shown.green, shown.blue}) text += ',' + NumberText(channel, 6);
    return text;
  }

  // Things are counted through the whole model, whether they have a name or not.
  void Note(Owner& owner, const Reference& reference, const std::string& color) {
    const size_t number = noted_.count++;
    const Node* node = nullptr;
    if (reference.entity) node = names_.Find(*reference.entity, reference.occurrence);
    if (reference.entity && !node) node = names_.Find(*reference.entity);
    const Place place{node, reference.face};
    owner.references.push_back(place);
    if (!node) return;
    users_[place].push_back(&owner);
    owner.entity.AddAttribute(kItem + std::to_string(number), TextOf(place, color));
  }

  static std::string TextOf(const Place& place, const std::string& color = "") {
    const bool has_face = place.second != -1 || !color.empty();
    return place.first->name + (has_face ? ',' + std::to_string(place.second) + color : "");
  }

  // The other markups about the same things, each once. Thousands about one face would each name thousands.
  void NoteAssociated(const Owner& owner) {
    constexpr size_t kMost = 50;
    std::set<const Owner*> known{&owner};
    for (const Place& place : owner.references) {
      if (!place.first) continue;
      for (const Owner* other : users_.at(place)) {
        if (!Is<Markup>(&other->entity) || !known.insert(other).second) continue;
        if (known.size() - 1 > kMost) {
          left_out_ = true;
          return;
        }
        owner.entity.AddAttribute(kAssociated + std::to_string(known.size() - 2), other->node.name);
      }
    }
  }

  // For each thing that a datum stands on: the datum and the thing.
  void NoteDatums(const Owner& owner) {
    if (owner.references.empty()) return;
    std::set<const Owner*> known;
    size_t number = 0;
    const auto note = [&](const std::string& text) {
      owner.entity.AddAttribute(kDatum + std::to_string(number++), text);
    };
    for (const std::string& label : owner.datums | std::views::reverse)
      for (const Owner* datum : datums_[label]) {
        if (!known.insert(datum).second) continue;
        for (const Place& place : datum->references) {
          note(datum->node.name);
          if (place.first) note(TextOf(place));
        }
      }
  }

  const ModelFile& model_;
  const NodeNames names_;
  const ReferenceFinder finder_;
  const EdgeItems& edge_items_;
  const NoteOptions& options_;
  std::deque<Owner> owners_;
  std::map<Place, std::vector<const Owner*>> users_;         // of the things that are referred to
  std::map<std::string, std::vector<const Owner*>> datums_;  // by their labels
  ReferenceNotes noted_;
  bool left_out_ = false;  // of associated markups
};

}  // namespace

ReferenceNotes AddReferenceNotes(ModelFile& model, const NoteOptions& options) {
  const EdgeItems edge_items = options.edge_items ? AddEdgeItems(model) : EdgeItems();
  return Mapper(model, edge_items, options).Note();
}

}  // namespace kvn::kernel
