#include "kernel/formats/exclusions.h"

#include <unordered_map>

#include "base/progress.h"
#include "kernel/formats/module.h"
#include "kernel/markup/markup.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/tessellation/tessellation.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

class Exclusions {
 public:
  explicit Exclusions(const LoadOptions& options) : options_(options) {}

  // Where meshes take the place of bodies, the markups are about them.
  void NoteLinks(const std::vector<Ref<AnnotationEntity>>& annotations) {
    if (options_.geometry) return;
    for (const Markup* markup : MarkupsOf(annotations))
      for (const auto& link : markup->linked_items)
        if (const auto* piece = As<ReferenceOnTopology>(link->target()))
          links_[piece->brep.get()].push_back(link.get());
  }

  void Apply(ProductOccurrence& occurrence) {
    ApplyToContent(occurrence);
    if (!options_.read_hidden) {
      std::vector<ProductOccurrence*> shown;
      for (const auto& child : occurrence.children())
        if (!IsHidden(*child)) shown.push_back(child.get());
      if (shown.size() == occurrence.children().size()) return;
      // Without children of its own it would show those of its prototype, which it never did.
      const Ref<ProductOccurrence> nothing =
          shown.empty() && occurrence.prototype() ? Make<ProductOccurrence>() : nullptr;
      if (nothing) shown.push_back(nothing.get());
      occurrence.SetChildren(shown);
    }
  }

  void Apply(PartDefinition& part) {
    ApplyToContent(part);
    Apply(part.items);
    part.needs_box = true;
  }

  static bool IsHidden(const GraphicEntity& entity) {
    return entity.graphics() && !(entity.graphics()->behaviour & GraphicsBehaviourShow);
  }

 private:
  // What occurrences and parts have in common.
  template <class Holder>
  void ApplyToContent(Holder& holder) const {
    if (!options_.read_attributes && !holder.attributes().empty()) holder.EditAttributes().clear();
    if (options_.read_pmi) return;
    holder.annotations.clear();
    holder.views.clear();
  }

  bool IsExcluded(RepresentationItem& item) const {
    if (!options_.read_hidden && IsHidden(item)) return true;
    switch (item.kind()) {
      case Kind::BrepModel:
        return !(static_cast<BrepModel&>(item).solid ? options_.read_solids : options_.read_surfaces);
      case Kind::PolyBrepModel:
        return !options_.read_solids && !options_.read_surfaces;
      case Kind::CurveItem:
      case Kind::PolyWire:
      case Kind::PointSet:
        return !options_.read_wireframes;
      case Kind::PlaneItem:
      case Kind::DirectionItem:
      case Kind::CoordinateSystem:
        return !options_.read_construction;
      default:
        return false;
    }
  }

  void Apply(std::vector<Ref<RepresentationItem>>& items) {
    std::erase_if(items, [&](const auto& item) {
      if (auto* set = As<ItemSet>(item.get())) {
        std::vector<Ref<RepresentationItem>> members = set->items();
        const bool had_members = !members.empty();
        Apply(members);
        std::vector<RepresentationItem*> kept;
        for (const auto& member : members) kept.push_back(member.get());
        if (had_members && kept.empty()) return true;
        if (!set->Assign(kept)) throw ReadFailure{};
      }
      return IsExcluded(*item);
    });
    for (auto& item : items) SettleTessellation(item);
  }

  void SettleTessellation(Ref<RepresentationItem>& item) {
    const bool exact = Is<BrepModel>(item.get()) || Is<CurveItem>(item.get());
    if (!options_.read_attributes && !item->attributes().empty()) item->EditAttributes().clear();
    if (!exact) return;
    if (!options_.meshes) item->DropTessellation();
    else if (!item->HasTessellation()) item->DeferTessellation(options_.mesh);  // some files bring it
    if (options_.geometry) return;
    if (IsBreakRequested()) throw ReadFailure{};
    Tessellation* const tessellation = item->tessellation();
    if (!tessellation) return;
    const Ref<RepresentationItem> mesh = WithoutGeometry(*item, tessellation);
    if (const auto* body = As<BrepModel>(item.get())) MoveLinks(body->brep.get(), *mesh);
    item = mesh;
  }

  // The faces of a mesh have the positions of those that they were made from.
  void MoveLinks(const BrepData* body, RepresentationItem& mesh) const {
    const auto links = links_.find(body);
    if (links == links_.end()) return;
    for (MarkupLinkedItem* link : links->second) {
      const Ref<ReferenceOnTopology> piece = As<ReferenceOnTopology>(link->target());
      if (!piece || !link->SetTarget(&mesh) || piece->item_kind != Kind::Face) continue;
      link->mesh_piece = MarkupLinkedItem::Face;
      link->indices = piece->indices;
    }
  }

  static Ref<RepresentationItem> WithoutGeometry(const RepresentationItem& item, Tessellation* tessellation) {
    Ref<RepresentationItem> mesh;
    if (const auto* body = As<BrepModel>(&item)) {
      auto poly = Make<PolyBrepModel>();
      poly->closed = body->solid;
      mesh = poly;
    } else {
      mesh = Make<PolyWire>();
    }
    mesh->set_name(item.name());
    if (!item.attributes().empty()) mesh->EditAttributes() = item.attributes();
    if (item.graphics()) mesh->EditGraphics() = *item.graphics();
    if (!mesh->SetCoordinateSystem(item.coordinate_system())) throw ReadFailure{};
    mesh->SetTessellation(tessellation);
    return mesh;
  }

  const LoadOptions& options_;
  std::unordered_map<const BrepData*, std::vector<MarkupLinkedItem*>> links_;
};

}  // namespace

void ApplyExclusions(const LoadOptions& options, ModelFile& model) {
  Exclusions exclusions(options);
  if (!options.read_hidden) std::erase_if(model.roots, [](const auto& root) { return Exclusions::IsHidden(*root); });
  const std::vector<ProductOccurrence*> occurrences = model.Occurrences();
  for (const ProductOccurrence* occurrence : occurrences) exclusions.NoteLinks(occurrence->annotations);
  for (const PartDefinition* part : model.Parts()) exclusions.NoteLinks(part->annotations);
  // Held, since those below a hidden one go before their turn comes.
  for (const auto& occurrence : std::vector<Ref<ProductOccurrence>>(occurrences.begin(), occurrences.end()))
    exclusions.Apply(*occurrence);
  for (PartDefinition* part : model.Parts()) exclusions.Apply(*part);
}

}  // namespace kvn::kernel
