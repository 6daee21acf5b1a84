#include "kernel/walk/edge_items.h"

#include <map>

#include "kernel/markup/markup.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/tessellation/wires.h"
#include "kernel/topology/topology.h"
#include "kernel/walk/link_targets.h"
#include "kernel/walk/model_walk.h"

namespace kvn::kernel {
namespace {

using Places = std::unordered_map<const ProductOccurrence*, Place>;

Places PlacesIn(ModelFile& model) {
  class Collector final : public Visitor {
   public:
    using Visitor::Enter;
    bool Enter(ProductOccurrence& occurrence, const Where& where) override {
      return places.try_emplace(&occurrence, where.place), true;
    }
    bool Enter(PartDefinition&, const Where&) override { return false; }
    Places places;
  } collector;
  ModelWalk(collector).Visit(model);
  return std::move(collector.places);
}

// Null when the positions lead to nothing.
const CoEdge* CoEdgeAt(const RepresentationItem& item, const std::vector<uint32_t>& at) {
  const auto* const body = As<BrepModel>(&item);
  if (!body || !body->brep || at[0] >= body->brep->Faces().size()) return nullptr;
  const auto& loops = body->brep->Faces()[at[0]]->loops();
  if (at[1] >= loops.size() || at[2] >= loops[at[1]]->coedges().size()) return nullptr;
  return loops[at[1]]->coedges()[at[2]].get();
}

// The points of the edge, or that of the vertex, in the coordinates of the item. Empty when nothing is there.
std::vector<Vec3> PointsOf(RepresentationItem& item, const Reference& reference) {
  const auto* const mesh = As<Tessellation3D>(item.tessellation());
  const std::vector<uint32_t>& at = reference.edge;
  if (!mesh || at.size() < 3 || at.size() > 4 || at[0] >= mesh->faces.size()) return {};
  std::vector<Vec3> points;
  ForEachEdge(*mesh, mesh->faces[at[0]], [&](const EdgeWire& wire) {
    if (wire.loop != at[1] || wire.edge != at[2]) return true;
    for (const uint32_t point : wire.points) points.push_back(mesh->Point(point));
    return false;
  });
  if (at.size() == 3 || points.empty()) return points;
  size_t index = at[3];
  if (reference.counts_ends) {
    const CoEdge* const coedge = CoEdgeAt(item, at);
    if (index > 1 || !coedge) return {};
    // The points follow the loop, whichever way the edge runs.
    const bool is_last = (index == 1) == (coedge->sense() == Sense::Same);
    index = is_last ? points.size() - 1 : 0;
  }
  if (index >= points.size()) return {};
  return {points[index]};
}

class Builder {
 public:
  explicit Builder(ModelFile& model) : model_(model), names_(model), finder_(names_), places_(PlacesIn(model)) {}

  EdgeItems Build() {
    EdgeItems items;
    for (const auto& node : names_.nodes())
      if (const auto* markup = As<Markup>(node.entity.get()))
        for (const auto& link : markup->linked_items)
          if (const RepresentationItem* item = ItemFor(finder_.Find(*link, node.father.get())))
            items.try_emplace(link.get(), item);
    if (!part_->items.empty()) Attach();
    return items;
  }

 private:
  // Each edge and vertex is made once at each place.
  const RepresentationItem* ItemFor(const Reference& reference) {
    if (reference.edge.empty() || !reference.entity) return nullptr;
    const auto [made, is_new] = made_.try_emplace({reference.entity, reference.occurrence, reference.edge});
    if (is_new) made->second = MakeItem(reference);
    return made->second;
  }

  const RepresentationItem* MakeItem(const Reference& reference) {
    const auto place = places_.find(reference.occurrence);
    if (place == places_.end()) return nullptr;
    std::vector<Vec3> points;
    if (PartDefinition* const part = reference.occurrence->InheritedPart())
      ForEachItem(*part, place->second.Below(*part), [&](RepresentationItem& item, const Place& at) {
        if (&item != reference.entity || !points.empty()) return;
        points = PointsOf(item, reference);
        for (Vec3& point : points) point = at.placement.TransformPoint(point);
      });
    if (points.empty()) return nullptr;
    return &Add(points, reference.edge.size() == 3);
  }

  RepresentationItem& Add(const std::vector<Vec3>& points, bool is_curve) {
    Ref<RepresentationItem> item;
    if (is_curve) {
      auto line = Make<TessellationWire>();
      for (const Vec3& point : points) line->AddPoint(ToRoot(point));
      item = Make<PolyWire>();
      item->SetTessellation(line.get());
    } else {
      auto set = Make<PointSet>();
      set->points = {ToRoot(points[0])};
      item = set;
    }
    item->set_name((is_curve ? "AdditionalCurve_" : "AdditionalPoint_") + std::to_string(part_->items.size()));
    item->AddAttribute("__PRC_RESERVED_ATTRIBUTE_ADDITIONALGEOMETRY");
    item->EditGraphics().behaviour = GraphicsBehaviourShowSonHerit;
    part_->items.push_back(item);
    return *item;
  }

  ProductOccurrence& Root() const { return *model_.roots.back(); }
  Vec3 ToRoot(Vec3 point) const { return to_root_.TransformPoint(point); }

  void Attach() {
    auto occurrence = Make<ProductOccurrence>();
    occurrence->set_name("Additional geometry");
    occurrence->part = part_;
    std::vector<ProductOccurrence*> children;  // inherited ones would be gone beside an own one
    for (const auto& child : Root().InheritedChildren()) children.push_back(child.get());
    children.push_back(occurrence.get());
    Root().SetChildren(children);
  }

  ModelFile& model_;
  const NodeNames names_;
  const ReferenceFinder finder_;
  const Places places_;
  const Matrix4x4 to_root_ = places_.at(&Root()).placement.Inverse();
  const Ref<PartDefinition> part_ = Make<PartDefinition>();
  std::map<std::tuple<const Entity*, const ProductOccurrence*, std::vector<uint32_t>>, const RepresentationItem*> made_;
};

}  // namespace

EdgeItems AddEdgeItems(ModelFile& model) { return model.roots.empty() ? EdgeItems() : Builder(model).Build(); }

}  // namespace kvn::kernel
