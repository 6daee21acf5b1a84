// What follows from the geometry of items: their meshes, boxes and copies.
#include <unordered_map>

#include "kernel/engines/item_box.h"
#include "kernel/geometry/surface.h"
#include "kernel/model/items.h"
#include "kernel/model/place.h"
#include "kernel/tessellation/mesher.h"

namespace kvn::kernel {
namespace {

// Items that refer to one and the same item refer to one and the same copy afterwards.
class Copier {
 public:
  Ref<RepresentationItem> Copy(const RepresentationItem& item) {
    Ref<RepresentationItem>& copy = copies_[&item];
    if (!copy) {
      copy = item.Clone();
      Separate(*copy);
    }
    return copy;
  }

 private:
  // References stay valid while the map grows, and no item leads back to itself.
  void Separate(RepresentationItem& copy) {
    if (copy.HasTessellation()) copy.SetTessellation(copy.tessellation()->Clone());
    if (const CoordinateSystem* system = copy.coordinate_system()) {
      std::ignore = copy.SetCoordinateSystem(As<CoordinateSystem>(Copy(*system).get()));
    }
    if (auto* model = As<BrepModel>(&copy)) Separate(model->brep);
    if (auto* plane = As<PlaneItem>(&copy)) Separate(plane->brep);
    if (auto* curve = As<CurveItem>(&copy)) Separate(curve->body);
    if (auto* system = As<CoordinateSystem>(&copy); system && system->transformation) {
      system->transformation = system->transformation->Clone();
    }
    if (auto* set = As<ItemSet>(&copy)) {
      std::vector<RepresentationItem*> members;
      for (const auto& item : set->items()) members.push_back(Copy(*item).get());
      std::ignore = set->Assign(members);
    }
  }
  template <class B>
  static void Separate(Ref<B>& body) {
    if (body) body = Copied(*body);
  }

  std::unordered_map<const RepresentationItem*, Ref<RepresentationItem>> copies_;
};

}  // namespace

BrepModel::BrepModel(Ref<BrepData> brep, bool solid) : brep(std::move(brep)), solid(solid) { DeferTessellation(); }

Ref<Tessellation> BrepModel::MakeTessellation(const MeshParameters& parameters) const {
  if (!brep) return nullptr;
  return MeshOf(*brep, parameters);
}

void BrepModel::UpdateLooks(Tessellation& tessellation) const {
  if (auto* const mesh = As<Tessellation3D>(&tessellation); mesh && brep) TakeLooks(*brep, *mesh);
}

Ref<Tessellation> PlaneItem::MakeTessellation(const MeshParameters& parameters) const {
  return brep ? MeshOf(*brep, parameters) : nullptr;
}

CurveItem::CurveItem(Ref<SingleWireBody> body) : body(std::move(body)) { DeferTessellation(); }

Ref<Tessellation> CurveItem::MakeTessellation(const MeshParameters& parameters) const {
  const WireEdge* const edge = body ? body->wire_edge.get() : nullptr;
  if (!edge || !edge->curve()) return nullptr;
  return PolylineOf(*body->ScaledCurve(), edge->interval(), parameters);
}

bool IsUnboundedPlane(const BrepData& brep) {
  const auto faces = brep.Faces();
  return faces.size() == 1 && faces[0]->loops().empty() && Is<SurfacePlane>(faces[0]->surface());
}

Box BoxOf(RepresentationItem& item) {
  Box box;
  ForEachItem(item, Place().Below(item),
              [&](RepresentationItem& single, const Place& place) { Extend(box, single, place.placement); });
  return box;
}

Ref<RepresentationItem> DeepCopy(const RepresentationItem& item) { return Copier().Copy(item); }

}  // namespace kvn::kernel
