/*
 * Converts styles, materials and scene display parameters between the kernel's form and the host's
 * structures, field by field. Styles and materials are plain values in both directions, with
 * doubles narrowed to float on the way in. Scene display parameters also hold handles and arrays:
 * Fill writes them into a structure that was already reset, and FromHost resolves the handles
 * before it builds an object. That last conversion also touches shared state, since it reports the
 * style indexes it meets to the global style table.
 */
#include "model/graphics_data.h"

#include "kernel/geometry/surface.h"
#include "kernel/graphics/tables.h"

namespace kvn {

KVNGraphStyleData ToHost(const kernel::Style& style) {
  auto data = Prepared<KVNGraphStyleData>();
  data.m_dWidth = style.width;
  data.m_bVPicture = style.has_fill_pattern;
  data.m_uiLinePatternIndex = style.pattern;
  data.m_bMaterial = style.has_material;
  data.m_uiRgbColorIndex = style.color;
  data.m_bIsTransparencyDefined = style.has_transparency;
  // Without a defined transparency the host reads 255, whatever the style holds.
  data.m_ucTransparency = style.has_transparency ? style.transparency : 255;
  // Each flag shows one bit of the mask: bits 5 sets m_bStyleBit1 and m_bStyleBit4 and clears the
  // other two. FromHost puts them together again as 1 | 4.
  data.m_bStyleBit1 = (style.bits & 1) != 0;
  data.m_bStyleBit2 = (style.bits & 2) != 0;
  data.m_bStyleBit4 = (style.bits & 4) != 0;
  data.m_bStyleBit8 = (style.bits & 8) != 0;
  data.m_eStyleMode = style.mode;
  return data;
}

kernel::Style FromHost(const KVNGraphStyleData& data) {
  kernel::Style style;
  // Stored as a float, so a width of 0.1 reads back as about 0.1000000015.
  style.width = static_cast<float>(data.m_dWidth);
  style.has_fill_pattern = data.m_bVPicture;
  style.pattern = data.m_uiLinePatternIndex;
  style.has_material = data.m_bMaterial;
  style.color = data.m_uiRgbColorIndex;
  style.has_transparency = data.m_bIsTransparencyDefined;
  // The host's number counts only along with its flag, so the 255 that ToHost writes for an
  // undefined transparency is not taken over.
  if (style.has_transparency) style.transparency = data.m_ucTransparency;
  // Only the value 1 sets a bit.
  style.bits = static_cast<uint8_t>((data.m_bStyleBit1 == 1) | (data.m_bStyleBit2 == 1) << 1 |
                                    (data.m_bStyleBit4 == 1) << 2 | (data.m_bStyleBit8 == 1) << 3);
  // The mode is tested before it is narrowed to eight bits; otherwise 256 would pass as 0. Modes
  // above 3 leave the style's initial mode.
  if (data.m_eStyleMode <= 3) style.mode = static_cast<uint8_t>(data.m_eStyleMode);
  return style;
}

KVNGraphMaterialData ToHost(const kernel::MaterialValues& material) {
  // The values are matched by position, so their order must follow the structure's fields, with
  // its size first. The same goes for the kernel struct in the function below.
  return {sizeof(KVNGraphMaterialData),
          material.ambient,
          material.diffuse,
          material.emissive,
          material.specular,
          material.ambient_alpha,
          material.diffuse_alpha,
          material.emissive_alpha,
          material.specular_alpha,
          material.shininess};
}

kernel::MaterialValues FromHost(const KVNGraphMaterialData& data) {
  return {data.m_uiAmbient,
          data.m_uiDiffuse,
          data.m_uiEmissive,
          data.m_uiSpecular,
          static_cast<float>(data.m_dAmbientAlpha),
          static_cast<float>(data.m_dDiffuseAlpha),
          static_cast<float>(data.m_dEmissiveAlpha),
          static_cast<float>(data.m_dSpecularAlpha),
          static_cast<float>(data.m_dShininess)};
}

void Fill(const kernel::SceneDisplayParameters& parameters, KVNGraphSceneDisplayParametersData& data) {
  data.m_bIsActive = parameters.is_active;
  data.m_pCamera = HandleOf(parameters.camera);
  CopyHandles(parameters.lights, data.m_ppLights, data.m_uiLightSize);
  CopyHandles(parameters.clipping_planes, data.m_ppClippingPlanes, data.m_uiPlaneSize);
  data.m_bHasRotationCenter = parameters.rotation_center.has_value();
  // Without a centre the field is left as it was; m_bHasRotationCenter tells the host whether to
  // read it.
  if (parameters.rotation_center) data.m_sRotationCenter = ToHost(*parameters.rotation_center);
  data.m_uiBackgroundStyleIndex = parameters.background_style;
  data.m_uiDefaultStyleIndex = parameters.default_style;
  const auto& styles = parameters.styles_per_type;
  // One list of pairs becomes two parallel arrays: the style at position i belongs to the type at
  // position i. Both calls write the same count, as both walk the same list.
  CopyArray(styles, data.m_puiStylePerTypeIndexes, data.m_uiStylesPerTypeSize, [](const auto& x) { return x.style; });
  CopyArray(styles, data.m_puiStylePerTypeTypes, data.m_uiStylesPerTypeSize, [](const auto& x) { return x.type; });
}

kernel::Ref<kernel::SceneDisplayParameters> FromHost(const KVNGraphSceneDisplayParametersData& data) {
  // All handles are resolved before anything is made, so a refused one ends the call before the
  // style table is touched.
  auto* const camera = NeedOrNull<kernel::Camera>(data.m_pCamera);
  const auto lights = PresentObjectsOf<kernel::AmbientLight>(data.m_ppLights, data.m_uiLightSize);
  const auto planes = PresentObjectsOf<kernel::SurfacePlane>(data.m_ppClippingPlanes, data.m_uiPlaneSize);
  const auto styles = ArrayOf(data.m_puiStylePerTypeIndexes, data.m_uiStylesPerTypeSize);
  const auto types = ArrayOf(data.m_puiStylePerTypeTypes, data.m_uiStylesPerTypeSize);

  auto parameters = kernel::Make<kernel::SceneDisplayParameters>();
  // Puts the pairs back together by position; one count sizes both arrays. Style indexes are
  // stored in 16 bits.
  for (size_t i = 0; i < styles.size(); ++i)
    parameters->styles_per_type.push_back({static_cast<uint16_t>(styles[i]), types[i]});
  for (const uint32_t style : styles) kernel::Tables().styles.Use(style);
  // Only the value 1 makes the parameters active, while any nonzero flag is enough for the
  // rotation centre below.
  parameters->is_active = data.m_bIsActive == 1;
  parameters->background_style = static_cast<uint16_t>(data.m_uiBackgroundStyleIndex);
  parameters->default_style = static_cast<uint16_t>(data.m_uiDefaultStyleIndex);
  for (const uint32_t style : {data.m_uiBackgroundStyleIndex, data.m_uiDefaultStyleIndex})
    kernel::Tables().styles.Use(style);
  if (data.m_bHasRotationCenter) parameters->rotation_center = FromHost(data.m_sRotationCenter);
  parameters->camera = camera;
  parameters->lights = RefsTo(lights);
  parameters->clipping_planes = RefsTo(planes);
  return parameters;
}

}  // namespace kvn
