// What entities are made of.
#include <kvnlibs/physical_material.h>

#include "frame/convert.h"
#include "kernel/graphics/tables.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNMiscMaterialPropertiesData>{&KVNMiscMaterialPropertiesData::m_pcMaterialName};

namespace {

// Number of constants, by kind.
constexpr size_t kConstants[] = {0, 13, 6, 8, 17, 19, 12};

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNMiscGetMaterialProperties(KVNEntityHandle entity, KVNMiscMaterialPropertiesData* data) {
  return Enter([&] {
    CheckData(data);
    data->m_dDensity = -1;
    if (!entity) {
      Release(*data);
      return;
    }
    const kernel::Graphics* graphics = Need<kernel::GraphicEntity>(entity).graphics();
    const auto* material = graphics ? kernel::Tables().physical_materials.At(graphics->physical_material) : nullptr;
    if (!material) return;
    const kernel::PhysicalMaterialValues& values = material->values;
    data->m_pcMaterialName = CopyNonEmptyText(values.name);
    data->m_dDensity = values.density;
    data->m_ePhysicType = values.kind;
    // Every member of the union is a size, padded to eight bytes, and then nothing but doubles.
    std::memcpy(reinterpret_cast<char*>(&data->m_sPhysicData) + sizeof(double), values.constants.data(),
                kConstants[values.kind] * sizeof(double));
  });
}
