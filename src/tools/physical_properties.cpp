#include <kvnlibs/physical_properties.h>

#include <unordered_map>

#include "kernel/engines/mass_properties.h"
#include "kernel/geometry/error.h"
#include "kernel/tessellation/mesher.h"
#include "kernel/walk/model_walk.h"
#include "tools/bodies.h"

namespace kvn {

namespace {

using kernel::MassProperties;
using kernel::Matrix4x4;

// The host reads in its structure what an accuracy out of range became.
double AccuracyOf(KVNPhysicalPropertiesData& data) {
  data.m_dAccuracy = data.m_dAccuracy > 0 ? std::min(data.m_dAccuracy, 1.) : 0;
  return data.m_bUseAccuracy ? data.m_dAccuracy : 1;
}

void Fill(const MassProperties& properties, KVNPhysicalPropertiesData& data) {
  data.m_bClosed = properties.closed;
  data.m_dArea = properties.surface.mass;
  data.m_dVolume = properties.volume.mass;
  data.m_sCenterOfArea = ToHost(properties.surface.center);
  data.m_sCenterOfVolume = ToHost(properties.volume.center);
  std::ranges::copy(properties.surface.Inertia(), data.m_adAreaInertia);
  std::ranges::copy(properties.volume.Inertia(), data.m_adVolumeInertia);
}

Matrix4x4 Scaling(const KVNVector3dData* scale) {
  return scale ? Matrix4x4(kernel::Placement(), FromHost(*scale)) : Matrix4x4();
}

// Null for a body that has no mesh.
const kernel::Tessellation3D* MeshOf(kernel::RepresentationItem& item) {
  const auto* const mesh = kernel::As<kernel::Tessellation3D>(item.tessellation());
  return mesh && mesh->PointCount() > 0 ? mesh : nullptr;
}

template <class Measure>
auto Measured(Measure&& measure) {
  try {
    return measure();
  } catch (const kernel::GeometryError&) {
    throw Refused{KVN_TOOLS_PHYSICALPROPERTIES_FAILURE};
  } catch (const Interrupted&) {
    throw Refused{KVN_BREAK};
  }
}

// Adds up all bodies at all their places. One that stands in many places is measured once.
class BodySum final : public kernel::Visitor {
 public:
  BodySum(bool include_hidden, double accuracy) : include_hidden_(include_hidden), accuracy_(accuracy) {}

  using kernel::Visitor::Enter;
  bool Enter(kernel::ProductOccurrence& occurrence, const kernel::Where&) override {
    return !(occurrence.flags & kernel::ProductSuppressed);
  }
  bool Enter(kernel::RepresentationItem& item, const kernel::Where& where) override {
    if (kernel::Is<kernel::ItemSet>(&item)) return true;
    if (include_hidden_ || where.place.appearance.IsVisible()) sum += PropertiesOf(item, where.place.placement);
    return false;
  }

  MassProperties sum;

 private:
  MassProperties PropertiesOf(kernel::RepresentationItem& item, const Matrix4x4& placement) {
    const auto [known, is_new] = known_.try_emplace(&item);
    if (is_new) known->second = Measure(item, {});
    const auto placed = Transformed(known->second, placement);
    return placed ? *placed : Measure(item, placement);
  }
  MassProperties Measure(kernel::RepresentationItem& item, const Matrix4x4& placement) const {
    if (const auto* model = kernel::As<kernel::BrepModel>(&item); model && model->brep)
      return kernel::PropertiesOf(*model->brep, placement, accuracy_);
    // A body that was read without its exact geometry has its mesh still.
    const bool has_mesh = kernel::Is<kernel::PolyBrepModel>(&item) || kernel::Is<kernel::BrepModel>(&item);
    const auto* const mesh = has_mesh ? MeshOf(item) : nullptr;
    return mesh ? kernel::PropertiesOf(*mesh, placement) : MassProperties();
  }

  bool include_hidden_;
  double accuracy_;
  std::unordered_map<const kernel::RepresentationItem*, MassProperties> known_;
};

// Null data answers like a null entity in these functions.
void CheckProperties(const KVNPhysicalPropertiesData* data) {
  Require(data, KVN_INVALID_ENTITY_NULL);
  CheckData(data);
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNComputePhysicalProperties(KVNEntityHandle brep_model, const KVNVector3dData* scale,
                                           KVNPhysicalPropertiesData* data) {
  return Enter([&] {
    const auto& model = Need<kernel::BrepModel>(brep_model);
    CheckProperties(data);
    RefuseParsedData(model);
    const double accuracy = AccuracyOf(*data);
    Require(model.brep.get(), KVN_RI_BREPMODEL_CANNOT_ACCESS_GEOMETRY);
    Fill(Measured([&] { return PropertiesOf(*model.brep, Scaling(scale), accuracy); }), *data);
  });
}

KVNResultCode KVNComputePolyBrepPhysicalProperties(KVNEntityHandle poly_brep_model, const KVNVector3dData* scale,
                                                   KVNPhysicalPropertiesData* data) {
  return Enter([&] {
    auto& model = Need<kernel::PolyBrepModel>(poly_brep_model);
    CheckProperties(data);
    AccuracyOf(*data);
    if (const auto* mesh = MeshOf(model)) Fill(PropertiesOf(*mesh, Scaling(scale)), *data);
  });
}

KVNResultCode KVNComputeModelFilePhysicalProperties(KVNEntityHandle model_file, KVNPhysicalPropertiesData* data) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    CheckProperties(data);
    RefuseParsedData(model);
    Fill({}, *data);
    BodySum bodies(data->m_bIncludeHidden, AccuracyOf(*data));
    Measured([&] { kernel::ModelWalk(bodies, {.every_instance = true}).Visit(model); });
    Fill(bodies.sum, *data);
  });
}

KVNResultCode KVNComputeFaceArea(KVNEntityHandle face, KVNEntityHandle brep_data, double* area) {
  return Enter([&] {
    const auto& item = Need<kernel::Face>(face);
    const auto& brep = Need<kernel::BrepData>(brep_data);
    Require(area, KVN_INVALID_ENTITY_NULL);
    *area = AreaOf(item, brep);
  });
}
