// The trace that a host asks for: the model as the interface shows it.
#include <kvnlibs/dll.h>
#include <kvnlibs/dump.h>
#include <kvnlibs/misc.h>

#include "dump/xml/entity_elements.h"
#include "dump/xml/trace.h"
#include "dump/xml/trace_file.h"
#include "frame/entry.h"
#include "kernel/features/feature.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"

namespace kvn {
namespace {

using namespace kernel;

constexpr TraceWords kWords{.style = "KVNGraphStyleData",
                            .color = "KVNGraphRgbColorData",
                            .picture = "KVNGraphPictureData",
                            .material = "KVNGraphMaterialData",
                            .texture_definition = "KVNGraphTextureDefinitionData",
                            .fill_pattern = "KVNGraphSolidPatternData",
                            .line_pattern = "KVNGraphLinePatternData",
                            .camera = "KVNGraphCamera",
                            .ambient_light = "KVNGraphAmbientLight",
                            .point_light = "KVNGraphPointLight",
                            .directional_light = "KVNGraphDirectionalLight",
                            .spot_light = "KVNGraphSpotLight",
                            .animations = "KVNAnimAnimationLibrary",
                            .animation = "KVNAnimU3DAnimationModifier",
                            .channel = "KVNAnimU3DMotionInformation",
                            .target = "KVNMiscMarkupLinkedItem",
                            .motion = "KVNAnimU3DMotionResource",
                            .track = "KVNAnimU3DMotionTrackData",
                            .key = "KVNAnimU3DKeyFrameData",
                            .time = "Time",
                            .is_for_hosts = true};

class ModelTrace final : public Trace {
 public:
  explicit ModelTrace(XmlWriter& xml) : Trace(kWords, xml) {}

  void Write(const ModelFile& model) {
    xml_.Element("KVNAsmModelFile", [&] {
      if (model.roots.empty()) return;
      WriteHead(model, nullptr);
      xml_.Attribute("Unit", model.unit);
      for (const auto& root : model.roots) Write(*root);
    });
  }

 private:
  void WriteHead(const Entity& entity, Father) override { xml::WriteNameAndGraphics(entity, xml_); }

  // --- the tree: behind each entity stands what it is made of

  void Write(const ProductOccurrence& occurrence) {
    static const ProductInformation kNone;
    const ProductInformation& information = occurrence.information() ? *occurrence.information() : kNone;
    Trace::Write("KVNAsmProductOccurrence", occurrence, nullptr, [&] {
      xml_.Attribute("DensityVolumeUnit", information.density_volume_unit)
          .Attribute("DensityMassUnit", information.density_mass_unit);
      for (const auto& child : occurrence.InheritedChildren()) Write(*child);
      if (occurrence.part) Write(*occurrence.part);
      for (const auto& scene : occurrence.scene_display_parameters) Write(*scene);
      if (occurrence.animations) Trace::Write(*occurrence.animations, nullptr);
    });
    WritePhysicalMaterial(occurrence);
  }

  void Write(const PartDefinition& part) {
    Trace::Write("KVNAsmPartDefinition", part, nullptr, [&] {
      for (const auto& item : part.items) Write(*item);
      for (const auto& tree : part.feature_trees) Write(*tree);
    });
    WritePhysicalMaterial(part);
  }

  void Write(const RepresentationItem& item) {
    Trace::Write("KVNRiRepresentationItem", item, nullptr, [&] {
      xml_.Attribute("type", KVNMiscGetEntityTypeMsg(static_cast<KVNEntityType>(InfoOf(item.kind()).public_type)));
      if (const auto* set = As<ItemSet>(&item))
        for (const auto& member : set->items()) Write(*member);
    });
    WritePhysicalMaterial(item);
  }

  void WritePhysicalMaterial(const GraphicEntity& entity) {
    xml::WritePhysicalMaterial(entity, xml_, xml::FiberOrder::OfInterface);
  }

  void Write(const SceneDisplayParameters& scene) {
    xml_.Element("KVNGraphSceneDisplayParametersData", [&] {
      WriteFlag("IsActive", scene.is_active);
      if (scene.rotation_center) WriteVector("RotationCenter", *scene.rotation_center);
      if (scene.camera) Trace::Write(*scene.camera, nullptr);
      for (const auto& light : scene.lights) Trace::Write(*light, nullptr);
    });
  }

  // --- feature trees

  void Write(const FeatureTree& tree) {
    Trace::Write("KVNFRMTree", tree, nullptr, [&] {
      for (const auto& parameter : tree.parameters) Write(*parameter);
    });
  }

  void Write(const FeatureParameter& parameter) {
    static constexpr const char* kTypes[] = {nullptr,         "INFORMATION",        nullptr,
                                             "SPECIFICATION", "FEATURE_DEFINITION", "DEFINITION",
                                             "CONTAINER",     "INTERNAL CONTAINER", "DATA"};
    Trace::Write("KVNFRMParameter", parameter, nullptr, [&] {
      if (parameter.type < std::size(kTypes) && kTypes[parameter.type]) xml_.Attribute("Type", kTypes[parameter.type]);
      for (const auto& feature : parameter.features)
        Trace::Write("KVNFeatReferenceGeometry", *feature, nullptr, [&] {
          if (feature->type != FeatureType()) xml_.AttributeUnlessEmpty("Type", feature->type_text);
        });
    });
  }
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
      if (const auto* model = Find<kernel::ModelFile>(model_file)) trace.Write(*model);
      else if (model_file) xml.Element("KVNAsmModelFile");
    });
  });
}
