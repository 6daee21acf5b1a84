// The trace that a host asks for: the model as the interface shows it, read through the same functions that hosts call.
#include <kvnlibs/dump.h>
#include <kvnlibs/kvnlibs.h>

#include <cstring>
#include <span>
#include <tuple>

#include "dump/xml/physical_constants.h"
#include "dump/xml/trace_file.h"
#include "frame/entry.h"

namespace kvn {
namespace {

// The structures that a structure embeds: their sizes have to be said too.
template <class D>
constexpr std::tuple<> kInner{};
template <>
constexpr std::tuple kInner<KVNBoundingBoxData>{&KVNBoundingBoxData::m_sMin, &KVNBoundingBoxData::m_sMax};
template <>
constexpr std::tuple kInner<KVNAsmPartDefinitionData>{&KVNAsmPartDefinitionData::m_sBoundingBox};
template <>
constexpr std::tuple kInner<KVNMiscMaterialPropertiesData>{&KVNMiscMaterialPropertiesData::m_sPhysicData};
template <>
constexpr std::tuple kInner<KVNGraphCameraData>{&KVNGraphCameraData::m_sLocation, &KVNGraphCameraData::m_sLookAt,
                                                &KVNGraphCameraData::m_sUp};
template <>
constexpr std::tuple kInner<KVNGraphPointLightData>{&KVNGraphPointLightData::m_sLocation};
template <>
constexpr std::tuple kInner<KVNGraphDirectionalLightData>{&KVNGraphDirectionalLightData::m_sDirection};
template <>
constexpr std::tuple kInner<KVNGraphSpotLightData>{&KVNGraphSpotLightData::m_sLocation,
                                                   &KVNGraphSpotLightData::m_sDirection};

template <class D>
void Size(D& data) {
  data.m_usDataSize = sizeof(D);
  std::apply([&](auto... member) { (Size(data.*member), ...); }, kInner<D>);
}

template <class D>
D Sized() {
  D data;
  std::memset(&data, 0, sizeof data);
  Size(data);
  return data;
}

// What a Get function answers, released at the end.
template <class D>
class Got {
 public:
  Got(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity)
      : get_(get), data_(Sized<D>()), is_there_(entity && get(entity, &data_) == KVN_SUCCESS) {}
  Got(const Got&) = delete;
  ~Got() {
    if (is_there_) get_(nullptr, &data_);
  }
  explicit operator bool() const { return is_there_; }
  const D* operator->() const { return &data_; }

 private:
  KVNResultCode (*const get_)(KVNEntityHandle, D*);
  D data_;
  const bool is_there_;
};
template <class D>
Got(KVNResultCode (*)(KVNEntityHandle, D*), KVNEntityHandle) -> Got<D>;

class ModelTrace {
 public:
  explicit ModelTrace(XmlWriter& xml) : xml_(xml) {}

  void WriteTables() {
    KVNEntityHandle global = nullptr;
    if (KVNGlobalGetPointer(&global) != KVN_SUCCESS) return;
    const Got sizes(KVNGlobalGet, global);
    if (!sizes) return;
    for (uint32_t i = 0; i < sizes->m_uiStylesSize; ++i) WriteStyle(i);
    for (uint32_t i = 0; i < sizes->m_uiColorsSize; ++i) WriteColor("KVNGraphRgbColorData", 3 * i);
    const auto write_names = [&](const char* element, KVNEntityType type, uint32_t size) {
      for (uint32_t i = 0; i < size; ++i) xml_.Element(element, [&] { WriteEntry(i, type); });
    };
    write_names("KVNGraphPictureData", kKVNTypeGraphPicture, sizes->m_uiPicturesSize);
    for (uint32_t i = 0; i < sizes->m_uiMaterialsSize; ++i) WriteMaterial(i);
    write_names("KVNGraphTextureDefinitionData", kKVNTypeGraphTextureDefinition, sizes->m_uiTextureDefinitionsSize);
    write_names("KVNGraphSolidPatternData", kKVNTypeGraphVPicturePattern, sizes->m_uiFillPatternsSize);
    write_names("KVNGraphLinePatternData", kKVNTypeGraphLinePattern, sizes->m_uiLinePatternsSize);
  }

  void WriteModel(KVNEntityHandle model) {
    xml_.Element("KVNAsmModelFile", [&] {
      const Got data(KVNAsmModelFileGet, model);
      if (!data) return;
      WriteBase(model);
      xml_.Attribute("Unit", data->m_dUnit);
      for (KVNEntityHandle root : std::span(data->m_ppProductOccurrences, data->m_uiProductOccurrencesSize))
        WriteOccurrence(root);
    });
  }

 private:
  void WriteIndex(const char* attribute, uint32_t index) {
    xml_.Attribute(attribute, index == UINT32_MAX ? int64_t{-1} : int64_t{index});
  }
  void WriteVector(const char* element, const KVNVector3dData& vector) {
    xml::WriteNumbers(element, {vector.m_dX, vector.m_dY, vector.m_dZ}, xml_);
  }

  void WriteBase(KVNEntityHandle entity) {
    if (const Got base(KVNRootBaseGet, entity); base) {
      if (base->m_pcName) xml_.AttributeUnlessEmpty("Name", base->m_pcName);
      if (base->m_uiPersistentId) xml_.Attribute("PersistentId", base->m_uiPersistentId);
    }
    const Got owner(KVNRootBaseWithGraphicsGet, entity);
    if (!owner) return;
    const Got graphics(KVNGraphicsGet, owner->m_pGraphics);
    if (!graphics) return;
    WriteIndex("Layer", graphics->m_uiLayerIndex);
    WriteIndex("Style", graphics->m_uiStyleIndex);
    xml_.Attribute("Behaviour", static_cast<int16_t>(graphics->m_usBehaviour));
  }

  // --- tables

  void WriteEntry(uint32_t index, KVNEntityType type) {
    void* entry = nullptr;
    if (KVNMiscPointerFromIndexGet(index, type, &entry) == KVN_SUCCESS) WriteBase(static_cast<KVNEntityHandle>(entry));
  }

  void WriteColor(const char* element, uint32_t index) {
    auto color = Sized<KVNGraphRgbColorData>();
    if (KVNGlobalGetGraphRgbColorData(index, &color) != KVN_SUCCESS) return xml_.Element(element);
    xml::WriteNumbers(element, {color.m_dRed, color.m_dGreen, color.m_dBlue}, xml_);
  }

  void WriteStyle(uint32_t index) {
    xml_.Element("KVNGraphStyleData", [&] {
      WriteEntry(index, kKVNTypeGraphStyle);
      auto style = Sized<KVNGraphStyleData>();
      if (KVNGlobalGetGraphStyleData(index, &style) != KVN_SUCCESS) return;
      if (style.m_bIsTransparencyDefined) xml_.Attribute("Transparency", style.m_ucTransparency);
      WriteIndex(style.m_bMaterial ? "LineMaterialIndex" : "LineColorIndex", style.m_uiRgbColorIndex);
      WriteIndex(style.m_bVPicture ? "VPictureLinePatternIndex" : "LinePatternIndex", style.m_uiLinePatternIndex);
      xml_.Attribute("LineWidth", style.m_dWidth);
    });
  }

  void WriteMaterial(uint32_t index) {
    xml_.Element("KVNGraphMaterialData", [&] {
      WriteEntry(index, kKVNTypeGraphMaterial);
      auto material = Sized<KVNGraphMaterialData>();
      if (KVNGlobalGetGraphMaterialData(index, &material) != KVN_SUCCESS) return;
      xml_.Attribute("Shininess", material.m_dShininess)
          .Attribute("AmbientAlpha", material.m_dAmbientAlpha)
          .Attribute("DiffuseAlpha", material.m_dDiffuseAlpha)
          .Attribute("EmissiveAlpha", material.m_dEmissiveAlpha)
          .Attribute("SpecularAlpha", material.m_dSpecularAlpha);
      WriteColor("Ambient", material.m_uiAmbient);
      WriteColor("Diffuse", material.m_uiDiffuse);
      WriteColor("Emissive", material.m_uiEmissive);
      WriteColor("Specular", material.m_uiSpecular);
    });
  }

  // --- the tree: behind each entity stands what it is made of

  void WriteOccurrence(KVNEntityHandle occurrence) {
    xml_.Element("KVNAsmProductOccurrence", [&] {
      WriteBase(occurrence);
      const Got data(KVNAsmProductOccurrenceGet, occurrence);
      if (!data) return;
      xml_.Attribute("DensityVolumeUnit", data->m_dDensityVolumeUnit)
          .Attribute("DensityMassUnit", data->m_dDensityMassUnit);
      for (KVNEntityHandle child : std::span(data->m_ppChildren, data->m_uiChildrenSize)) WriteOccurrence(child);
      if (data->m_pPartDefinition) WritePart(data->m_pPartDefinition);
      for (const auto& scene : std::span(data->m_psSceneDisplayParameters, data->m_uiSceneDisplayParametersSize))
        WriteScene(scene);
      KVNEntityHandle animations = nullptr;
      if (KVNRootBaseAnimationLibraryGet(occurrence, &animations) == KVN_SUCCESS && animations)
        WriteAnimations(animations);
    });
    WritePhysicalMaterial(occurrence);
  }

  void WritePart(KVNEntityHandle part) {
    xml_.Element("KVNAsmPartDefinition", [&] {
      WriteBase(part);
      const Got data(KVNAsmPartDefinitionGet, part);
      if (!data) return;
      for (KVNEntityHandle item : std::span(data->m_ppRepItems, data->m_uiRepItemsSize)) WriteItem(item);
      uint32_t count = 0;
      KVNEntityHandle* trees = nullptr;
      if (KVNAsmPartDefinitionFeatureTreesGet(part, &count, &trees) != KVN_SUCCESS || !trees) return;
      for (KVNEntityHandle tree : std::span(trees, count)) WriteFeatureTree(tree);
      KVNAsmPartDefinitionFeatureTreesGet(nullptr, &count, &trees);
    });
    WritePhysicalMaterial(part);
  }

  void WriteItem(KVNEntityHandle item) {
    xml_.Element("KVNRiRepresentationItem", [&] {
      WriteBase(item);
      KVNEntityType type;
      if (KVNEntityGetType(item, &type) != KVN_SUCCESS) return;
      xml_.Attribute("type", KVNMiscGetEntityTypeMsg(type));
      if (type != kKVNTypeRiSet) return;
      const Got set(KVNRiSetGet, item);
      if (!set) return;
      for (KVNEntityHandle member : std::span(set->m_ppRepItems, set->m_uiRepItemsSize)) WriteItem(member);
    });
    WritePhysicalMaterial(item);
  }

  void WritePhysicalMaterial(KVNEntityHandle entity) {
    xml_.Element("KVNMiscMaterialPropertiesData", [&] {
      const Got material(KVNMiscGetMaterialProperties, entity);
      if (!material) return;
      xml_.Attribute("m_dDensity", material->m_dDensity);
      if (material->m_pcMaterialName) xml_.Attribute("m_pcMaterialName", material->m_pcMaterialName);
      if (material->m_ePhysicType >= std::size(xml::kPhysicalConstants)) return;
      const auto& [element, names] = xml::kPhysicalConstants[material->m_ePhysicType];
      if (names.empty()) return;
      // Behind its size every structure holds nothing but these.
      double constants[sizeof material->m_sPhysicData / sizeof(double)];
      std::memcpy(constants, &material->m_sPhysicData, sizeof constants);
      xml_.Element(element, [&] {
        for (size_t i = 0; i < names.size(); ++i) xml_.Attribute(names[i], constants[i + 1]);
      });
    });
  }

  // --- feature trees

  void WriteFeatureTree(KVNEntityHandle tree) {
    const Got data(KVNFRMTreeGet, tree);
    if (!data) return;
    xml_.Element("KVNFRMTree", [&] {
      WriteBase(tree);
      for (KVNEntityHandle parameter : std::span(data->m_ppParameters, data->m_uiParametersSize))
        WriteParameter(parameter);
    });
  }

  void WriteParameter(KVNEntityHandle parameter) {
    static constexpr const char* kTypes[] = {nullptr,         "INFORMATION",        nullptr,
                                             "SPECIFICATION", "FEATURE_DEFINITION", "DEFINITION",
                                             "CONTAINER",     "INTERNAL CONTAINER", "DATA"};
    xml_.Element("KVNFRMParameter", [&] {
      WriteBase(parameter);
      const Got data(KVNFRMParameterGet, parameter);
      if (!data) return;
      if (data->m_eType < std::size(kTypes) && kTypes[data->m_eType]) xml_.Attribute("Type", kTypes[data->m_eType]);
      for (KVNEntityHandle feature : std::span(data->m_ppFeatures, data->m_uiFeaturesSize))
        xml_.Element("KVNFeatReferenceGeometry", [&] {
          WriteBase(feature);
          char* type = nullptr;
          if (KVNFRMFeatureGetTypeAsString(feature, &type) != KVN_SUCCESS || !type) return;
          xml_.AttributeUnlessEmpty("Type", type);
          KVNFRMFeatureGetTypeAsString(nullptr, &type);
        });
    });
  }

  // --- animations

  void WriteAnimations(KVNEntityHandle library) {
    xml_.Element("KVNAnimAnimationLibrary", [&] {
      WriteBase(library);
      const Got data(KVNAnimAnimationLibraryGet, library);
      if (!data) return;
      for (KVNEntityHandle animation : std::span(data->m_ppAnimations, data->m_uiAnimationsSize))
        if (animation) WriteAnimation(animation);
    });
  }

  void WriteAnimation(KVNEntityHandle animation) {
    xml_.Element("KVNAnimU3DAnimationModifier", [&] {
      WriteBase(animation);
      const Got data(KVNAnimU3DAnimationModifierGet, animation);
      if (!data) return;
      xml_.Attribute("BlendTime", data->m_dBlendTime)
          .Attribute("TimeScale", data->m_dTimeScale)
          .Attribute("AnimationAttributes", data->m_uiAnimationAttributes);
      for (KVNEntityHandle channel : std::span(data->m_ppChannels, data->m_uiChannelsSize))
        if (channel) WriteChannel(channel);
    });
  }

  void WriteChannel(KVNEntityHandle channel) {
    xml_.Element("KVNAnimU3DMotionInformation", [&] {
      WriteBase(channel);
      const Got data(KVNAnimU3DMotionInformationGet, channel);
      if (!data) return;
      xml_.Attribute("TimeOffset", data->m_dTimeOffset)
          .Attribute("TimeScale", data->m_dTimeScale)
          .Attribute("MotionAttributes", data->m_uiMotionAttributes);
      if (data->m_pTarget) xml_.Element("KVNMiscMarkupLinkedItem", [&] { WriteBase(data->m_pTarget); });
      if (data->m_pMotionResource) WriteMotion(data->m_pMotionResource);
    });
  }

  void WriteMotion(KVNEntityHandle motion) {
    xml_.Element("KVNAnimU3DMotionResource", [&] {
      WriteBase(motion);
      const Got data(KVNAnimU3DMotionResourceGet, motion);
      if (!data) return;
      for (const auto& track : std::span(data->m_asTracks, data->m_uiTracksSize))
        xml_.Element("KVNAnimU3DMotionTrackData", [&] {
          if (track.m_pcName) xml_.Attribute("Name", track.m_pcName);
          for (const auto& key : std::span(track.m_asKeyFrames, track.m_uiKeyFramesSize))
            xml_.Element("KVNAnimU3DKeyFrameData", [&] {
              xml_.Attribute("Time", key.m_dTime);
              WriteVector("Position", key.m_sPosition);
              const KVNQuaternionData& q = key.m_sRotation;
              xml::WriteNumbers("Rotation", {q.m_dX, q.m_dY, q.m_dZ, q.m_dW}, xml_);
              WriteVector("Scale", key.m_sScale);
            });
        });
    });
  }

  // --- views

  void WriteScene(const KVNGraphSceneDisplayParametersData& scene) {
    xml_.Element("KVNGraphSceneDisplayParametersData", [&] {
      xml_.Attribute("IsActive", scene.m_bIsActive);
      if (scene.m_bHasRotationCenter) WriteVector("RotationCenter", scene.m_sRotationCenter);
      if (scene.m_pCamera) WriteCamera(scene.m_pCamera);
      for (KVNEntityHandle light : std::span(scene.m_ppLights, scene.m_uiLightSize)) WriteLight(light);
    });
  }

  void WriteCamera(KVNEntityHandle camera) {
    xml_.Element("KVNGraphCamera", [&] {
      WriteBase(camera);
      const Got data(KVNGraphCameraGet, camera);
      if (!data) return;
      xml_.Attribute("XFov", data->m_dXFov)
          .Attribute("YFov", data->m_dYFov)
          .Attribute("AspectRatio", data->m_dAspectRatio)
          .Attribute("ZNear", data->m_dZNear)
          .Attribute("ZFar", data->m_dZFar)
          .Attribute("ZoomFactor", data->m_dZoomFactor)
          .Attribute("IsOrthographic", data->m_bIsOrthographic);
      WriteVector("Location", data->m_sLocation);
      WriteVector("LookAt", data->m_sLookAt);
      WriteVector("Up", data->m_sUp);
    });
  }

  void WriteLight(KVNEntityHandle light) {
    KVNEntityType type;
    if (KVNEntityGetType(light, &type) != KVN_SUCCESS) return;
    switch (type) {
      case kKVNTypeGraphPointLight:
        return WriteLight("KVNGraphPointLight", KVNGraphPointLightGet, light);
      case kKVNTypeGraphDirectionalLight:
        return WriteLight("KVNGraphDirectionalLight", KVNGraphDirectionalLightGet, light);
      case kKVNTypeGraphSpotLight:
        return WriteLight("KVNGraphSpotLight", KVNGraphSpotLightGet, light);
      default:
        return WriteLight("KVNGraphAmbientLight", KVNGraphAmbientLightGet, light);
    }
  }

  template <class D>
  void WriteLight(const char* element, KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle light) {
    xml_.Element(element, [&] {
      const Got data(get, light);
      if (!data) return;
      WriteBase(light);
      WriteIndex("AmbientColorIndex", data->m_uiAmbientColorIndex);
      WriteIndex("DiffuseColorIndex", data->m_uiDiffuseColorIndex);
      WriteIndex("SpecularColorIndex", data->m_uiSpecularColorIndex);
      if constexpr (requires { data->m_dConstantAttenuation; })
        xml_.Attribute("ConstantAttenuation", data->m_dConstantAttenuation)
            .Attribute("LinearAttenuation", data->m_dLinearAttenuation)
            .Attribute("QuadraticAttenuation", data->m_dQuadraticAttenuation);
      if constexpr (requires { data->m_dFallOffAngle; })
        xml_.Attribute("FallOffAngle", data->m_dFallOffAngle).Attribute("FallOffExponent", data->m_dFallOffExponent);
      if constexpr (requires { data->m_sLocation; }) WriteVector("Location", data->m_sLocation);
      if constexpr (requires { data->m_sDirection; }) WriteVector("Direction", data->m_sDirection);
    });
  }

  XmlWriter& xml_;
};

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNXmlParsing(KVNEntityHandle model_file, const char* file) {
  return RunGuarded([&] {
    int32_t major, minor;
    KVNDllGetVersion(&major, &minor);
    const std::vector<std::string> comments{"External application", xml::ComputerComment(),
                                            xml::VersionComment(major, minor)};
    const std::string path = std::string(file ? file : "(null)") + ".externaltrace.xml";
    xml::WriteTraceFile(path, comments, [&](XmlWriter& xml) {
      ModelTrace trace(xml);
      trace.WriteTables();
      if (model_file) trace.WriteModel(model_file);
    });
  });
}
