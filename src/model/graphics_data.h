// Styles, materials and scene display parameters on their way between kernel and host, for every structure that holds
// some.
#pragma once

#include <kvnlibs/graphics.h>
#include <kvnlibs/scene.h>

#include "frame/convert.h"
#include "kernel/graphics/scene.h"
#include "kernel/graphics/style.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNGraphSceneDisplayParametersData>{
    &KVNGraphSceneDisplayParametersData::m_ppLights, &KVNGraphSceneDisplayParametersData::m_ppClippingPlanes,
    &KVNGraphSceneDisplayParametersData::m_puiStylePerTypeIndexes,
    &KVNGraphSceneDisplayParametersData::m_puiStylePerTypeTypes};

KVNGraphStyleData ToHost(const kernel::Style& style);
kernel::Style FromHost(const KVNGraphStyleData& data);

KVNGraphMaterialData ToHost(const kernel::MaterialValues& material);
kernel::MaterialValues FromHost(const KVNGraphMaterialData& data);

// Into a structure that has been reset.
void Fill(const kernel::SceneDisplayParameters& parameters, KVNGraphSceneDisplayParametersData& data);
// Refuses handles of another kind than lights, planes and cameras; null ones are left out.
kernel::Ref<kernel::SceneDisplayParameters> FromHost(const KVNGraphSceneDisplayParametersData& data);

}  // namespace kvn
