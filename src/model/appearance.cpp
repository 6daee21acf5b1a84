// Graphics of single entities, and how these look with everything above them.
#include <kvnlibs/graphics.h>
#include <kvnlibs/tessellation.h>

#include "frame/fields.h"
#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/tessellation/tessellation.h"
#include "model/graphics_data.h"

namespace kvn {

namespace {

using kernel::Appearance;
using kernel::CascadedAttributes;
using kernel::Graphics;
using kernel::GraphicsRecord;

constexpr Record kGraphics{Value{&KVNGraphicsData::m_uiLayerIndex, &Graphics::layer},
                           Value{&KVNGraphicsData::m_uiStyleIndex, &Graphics::style},
                           Value{&KVNGraphicsData::m_usBehaviour, &Graphics::behaviour}};

// Null stands for the root.
Appearance AppearanceOf(KVNEntityHandle attributes) {
  const auto* object = NeedOrNull<CascadedAttributes>(attributes);
  return object ? object->appearance : Appearance{};
}

// A face with one style has that; several belong to its triangles.
Graphics GraphicsOf(const KVNTessFaceData& face) {
  Graphics graphics;
  if (face.m_uiStyleIndexesSize == 1 && face.m_puiStyleIndexes)
    graphics.style = static_cast<uint16_t>(face.m_puiStyleIndexes[0]);
  if (face.m_usBehaviour) graphics.behaviour = face.m_usBehaviour;  // 0: whoever made the face didn't say
  return graphics;
}

// What an entity holds stays; only what the host made is deleted.
template <class T>
KVNResultCode DeleteFreeStanding(KVNEntityHandle handle) noexcept {
  return Enter([&] {
    T* const object = NeedOrNull<T>(handle);
    if (object && object->IsFreeStanding()) delete object;
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNGraphicsGet(KVNEntityHandle graphics, KVNGraphicsData* data) {
  return Enter([&] {
    CheckData(data);
    const auto* record = NeedOrNull<GraphicsRecord>(graphics);
    kGraphics(record ? static_cast<const Graphics&>(*record) : Graphics{}, *data);
  });
}

KVNResultCode KVNGraphicsCreate(const KVNGraphicsData* data, KVNEntityHandle* graphics) {
  return Create(data, graphics, [](const KVNGraphicsData& data) {
    kernel::Tables().styles.Use(data.m_uiStyleIndex);
    return kGraphics.Builds<GraphicsRecord>()(data);
  });
}

KVNResultCode KVNGraphicsDelete(KVNEntityHandle graphics) { return DeleteFreeStanding<GraphicsRecord>(graphics); }

KVNResultCode KVNMiscCascadedAttributesCreate(KVNEntityHandle* attributes) {
  return Enter([&] {
    Require(attributes, KVN_INVALID_ENTITY_NULL);
    *attributes = HandleOf(kernel::Make<CascadedAttributes>().Release());
  });
}

KVNResultCode KVNMiscCascadedAttributesDelete(KVNEntityHandle attributes) {
  return DeleteFreeStanding<CascadedAttributes>(attributes);
}

KVNResultCode KVNMiscCascadedAttributesGet(KVNEntityHandle attributes, KVNMiscCascadedAttributesData* data) {
  return Get<CascadedAttributes>(attributes, data,
                                 [](const CascadedAttributes& attributes, KVNMiscCascadedAttributesData& data) {
                                   const Appearance& appearance = attributes.appearance;
                                   data.m_bShow = appearance.show;
                                   data.m_bRemoved = appearance.removed;
                                   data.m_usLayer = appearance.layer;
                                   data.m_sStyle = ToHost(appearance.style);
                                 });
}

KVNResultCode KVNMiscCascadedAttributesPush(KVNEntityHandle attributes, KVNEntityHandle entity,
                                            KVNEntityHandle father) {
  return Enter([&] {
    auto& target = Need<CascadedAttributes>(attributes);
    const auto& object = Need<kernel::Object>(entity);
    const Appearance above = AppearanceOf(father);
    const auto* graphic_entity = kernel::As<kernel::GraphicEntity>(&object);
    target.appearance = graphic_entity ? above.Below(*graphic_entity) : above;
  });
}

KVNResultCode KVNMiscCascadedAttributesPushTessFace(KVNEntityHandle attributes, KVNEntityHandle item,
                                                    KVNEntityHandle tessellation, const KVNTessFaceData* face,
                                                    uint32_t face_index, KVNEntityHandle father) {
  return Enter([&] {
    const auto& representation_item = Need<kernel::RepresentationItem>(item);
    Need<kernel::Tessellation>(tessellation);
    CheckData(face);
    auto& target = Need<CascadedAttributes>(attributes);
    target.appearance = AppearanceOf(father).BelowFace(representation_item, face_index, GraphicsOf(*face));
  });
}

KVNResultCode KVNMiscCascadedAttributesEntityReferencePush(KVNEntityHandle attributes, KVNEntityHandle occurrence) {
  return Enter([&] {
    const auto& product_occurrence = Need<kernel::ProductOccurrence>(occurrence);
    Appearance& appearance = Need<CascadedAttributes>(attributes).appearance;
    appearance.Collect(product_occurrence.entity_references);
    appearance.filtering.AddFiltersOf(product_occurrence);
  });
}
