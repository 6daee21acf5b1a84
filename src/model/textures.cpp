// Texture transformations, and the global tables of texture definitions and applications.
#include <kvnlibs/graphics.h>

#include "model/table_functions.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNGraphTextureDefinitionData>{
    &KVNGraphTextureDefinitionData::m_pdAttributeIntensities, &KVNGraphTextureDefinitionData::m_pucAttributeComponents};

namespace {

using kernel::TextureTransformation;

constexpr uint32_t kMappingByOperator = 3;
constexpr uint32_t kLastMappingOperator = 10;
constexpr uint32_t kMappingAttributes = 0xffff;

void Fill(const kernel::TextureDefinition& definition, KVNGraphTextureDefinitionData& data) {
  const kernel::TextureDefinitionValues& values = definition.values;
  data.m_uiPictureIndex = values.picture;
  data.m_ucTextureDimension = values.dimension;
  data.m_eMappingType = values.mapping_type;
  if (values.mapping_type == kMappingByOperator) {
    data.m_eMappingOperator = values.mapping_operator <= kLastMappingOperator ? values.mapping_operator : 0;
    data.m_pMappingOperatorTransformation = HandleOf(values.operator_transformation);
  }
  data.m_uiMappingAttributes = values.mapping_attributes;
  CopyArray(values.attribute_intensities, data.m_pdAttributeIntensities, data.m_uiAttributeIntensitiesSize);
  CopyArray(values.attribute_components, data.m_pucAttributeComponents, data.m_uiAttributeComponentsSize);
  data.m_eTextureFunction = values.function;
  data.m_dBlendRed = values.blend[0];
  data.m_dBlendGreen = values.blend[1];
  data.m_dBlendBlue = values.blend[2];
  data.m_dBlendAlpha = values.blend[3];
  data.m_ucApplyingMode = values.applying_mode;
  data.m_eWrappingModeS = values.wrapping_s;
  data.m_eWrappingModeT = values.wrapping_t;
  data.m_pTextureTransformation = HandleOf(values.transformation);
}

kernel::TextureDefinitionValues DefinitionOf(const KVNGraphTextureDefinitionData& data) {
  auto* const operator_transformation = NeedOrNull<TextureTransformation>(data.m_pMappingOperatorTransformation);
  auto* const transformation = NeedOrNull<TextureTransformation>(data.m_pTextureTransformation);
  const auto intensities = ArrayOf(data.m_pdAttributeIntensities, data.m_uiAttributeIntensitiesSize);
  const auto components = ArrayOf(data.m_pucAttributeComponents, data.m_uiAttributeComponentsSize);

  kernel::TextureDefinitionValues values;
  values.picture = data.m_uiPictureIndex;
  values.dimension = data.m_ucTextureDimension;
  values.mapping_type = data.m_eMappingType;
  values.mapping_operator = data.m_eMappingOperator;
  values.mapping_attributes = data.m_uiMappingAttributes & kMappingAttributes;
  values.attribute_intensities.assign(intensities.begin(), intensities.end());
  values.attribute_components.assign(components.begin(), components.end());
  values.function = data.m_eTextureFunction;
  values.blend = {data.m_dBlendRed, data.m_dBlendGreen, data.m_dBlendBlue, data.m_dBlendAlpha};
  values.applying_mode = data.m_ucApplyingMode;
  values.wrapping_s = data.m_eWrappingModeS;
  values.wrapping_t = data.m_eWrappingModeT;
  values.operator_transformation = operator_transformation;
  values.transformation = transformation;
  return values;
}

const kernel::TextureApplication* FindApplication(uint32_t index) {
  return kernel::As<kernel::TextureApplication>(Tables().materials.At(index));
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNGraphTextureTransformationGet(KVNEntityHandle entity, KVNGraphTextureTransformationData* data) {
  return Get<TextureTransformation>(
      entity, data, [](const TextureTransformation& transformation, KVNGraphTextureTransformationData& data) {
        std::copy_n(transformation.matrix.m.data(), 16, data.m_adMatrix);
        data.m_bTextureFlipS = transformation.flip_s;
        data.m_bTextureFlipT = transformation.flip_t;
        data.m_bIs2D = transformation.is_2d;
      });
}

KVNResultCode KVNGraphTextureTransformationCreate(const KVNGraphTextureTransformationData* data,
                                                  KVNEntityHandle* entity) {
  return Create(data, entity, [](const KVNGraphTextureTransformationData& data) {
    auto transformation = kernel::Make<TextureTransformation>();
    std::copy_n(data.m_adMatrix, 16, transformation->matrix.m.data());
    Require(kernel::IsTextureMatrix(transformation->matrix, data.m_bIs2D), KVN_ERROR);
    transformation->flip_s = data.m_bTextureFlipS;
    transformation->flip_t = data.m_bTextureFlipT;
    transformation->is_2d = data.m_bIs2D;
    return transformation;
  });
}

KVNResultCode KVNGraphTextureTransformationData2DCreate(const KVNGraphTextureTransformationData2D* data,
                                                        KVNEntityHandle* entity) {
  return Create(data, entity, [](const KVNGraphTextureTransformationData2D& data) {
    auto transformation = kernel::Make<TextureTransformation>();
    transformation->is_2d = true;
    // 0 is what hosts have that chose nothing.
    if (data.m_dScaleS != 0) transformation->matrix.m[0] = data.m_dScaleS;
    if (data.m_dScaleT != 0) transformation->matrix.m[5] = data.m_dScaleT;
    transformation->flip_s = data.m_bFlipS;
    transformation->flip_t = data.m_bFlipT;
    return transformation;
  });
}

KVNResultCode KVNGlobalGetGraphTextureDefinitionData(uint32_t index, KVNGraphTextureDefinitionData* data) {
  return GetEntry(
      index, data, kernel::kNoIndex, [](uint32_t index) { return Tables().texture_definitions.At(index); },
      KVN_INVALID_TEXTURE_DEFINITION_INDEX,
      [](const auto& definition, KVNGraphTextureDefinitionData& data) { Fill(definition, data); });
}

KVNResultCode KVNGlobalInsertGraphTextureDefinition(const KVNGraphTextureDefinitionData* data, uint32_t* index) {
  return InsertEntry(data, index, Tables().texture_definitions, [](const KVNGraphTextureDefinitionData& data) {
    return Tables().AddTextureDefinition(DefinitionOf(data));
  });
}

KVNResultCode KVNGlobalGetGraphTextureApplicationData(uint32_t index, KVNGraphTextureApplicationData* data) {
  return Enter([&] {
    CheckData(data);
    if (index == kernel::kNoIndex) return;
    const std::lock_guard lock(kernel::tables_mutex);
    Require(Tables().materials.At(index), KVN_INVALID_TEXTURE_APPLICATION_INDEX);
    const kernel::TextureApplication* application = FindApplication(index);
    if (!application) return;  // a plain material
    const kernel::TextureApplicationValues& values = application->values;
    data->m_uiMaterialIndex = values.material;
    data->m_uiTextureDefinitionIndex = values.definition;
    data->m_uiUVCoordinatesIndex = values.uv_coordinates;
    data->m_bHasVector2d = values.vector.has_value();
    data->m_sVector2d = ToHost(values.vector.value_or(kernel::Vec2{}));
    data->m_uiNextTextureIndex = values.next;
  });
}

KVNResultCode KVNGlobalInsertGraphTextureApplication(const KVNGraphTextureApplicationData* data, uint32_t* index) {
  return InsertEntry(data, index, Tables().materials, [](const KVNGraphTextureApplicationData& data) {
    Require(Tables().materials.At(data.m_uiMaterialIndex), KVN_INVALID_MATERIAL_INDEX);
    Require(Tables().texture_definitions.At(data.m_uiTextureDefinitionIndex), KVN_INVALID_TEXTURE_DEFINITION_INDEX);
    Require(data.m_uiNextTextureIndex == kernel::kNoIndex || FindApplication(data.m_uiNextTextureIndex),
            KVN_INVALID_TEXTURE_APPLICATION_INDEX);
    kernel::TextureApplicationValues application{data.m_uiMaterialIndex,
                                                 data.m_uiTextureDefinitionIndex,
                                                 data.m_uiUVCoordinatesIndex,
                                                 {},
                                                 data.m_uiNextTextureIndex};
    if (data.m_bHasVector2d) application.vector = FromHost(data.m_sVector2d);
    return Tables().AddTextureApplication(application);
  });
}
