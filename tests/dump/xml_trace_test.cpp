// Traces of a model for a person who looks into a problem.
#include <kvnlibs/kvnlibs.h>

#include <filesystem>

#include "frame/handles.h"
#include "io/io_test.h"
#include "kernel/features/feature.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"

namespace kvn::test {
namespace {

namespace fs = std::filesystem;

class XmlTraceTest : public IoTest {
 protected:
  XmlTraceTest() {
    fs::create_directories(folder_);
    fs::copy(kModels + "assembly.stp", file_);
  }
  ~XmlTraceTest() override { api.KVNDllActivateXMLTrace(0); }

  const std::string file_ = Path("a.stp");
};

#define EXPECT_HAS(text, part) EXPECT_NE((text).find(part), std::string::npos) << part

TEST_F(XmlTraceTest, LoadsAndPrcExportsAreTracedWhileTheHostWantsIt) {
  Load(file_);
  EXPECT_FALSE(fs::exists(file_ + ".trace.xml"));
  api.KVNDllActivateXMLTrace(1);
  const KVNEntityHandle model = Load(file_);
  const std::string trace = Content(file_ + ".trace.xml");
  EXPECT_HAS(trace, "<!--Version 24.0-->\n<!--Associated file " + file_ + "-->\n<PRC>\n    <PRC_TYPE_GRAPH_Style ");
  EXPECT_HAS(trace, "    <Color>0.8 0.2 0.1 </Color>\n");
  EXPECT_HAS(trace,
             "Precision=\"0.001\" PrecisionUv=\"1.0000000000000001e-09\" Granularity=\"9.9999999999999995e-08\" ");
  EXPECT_HAS(trace, " Unit=\"1\" Scale=\"1\" Maxcoord=\"");
  EXPECT_HAS(trace, "unit=\"1\" file path=\"" + file_ + "\" modeller=\"18\">\n");
  EXPECT_HAS(trace, " type=\"kKVNTypeRiBrepModel\" />\n");
  EXPECT_EQ(trace.find("unique name"), std::string::npos);

  auto data = Prepared<KVNRWParamsExportPrcData>();
  const std::string prc = Path("a.prc");
  ASSERT_EQ(api.KVNAsmModelFileExportToPrcFile(model, &data, prc.c_str(), nullptr), KVN_SUCCESS);
  EXPECT_TRUE(fs::remove(prc + ".trace.xml"));
  KVNEntityHandle read = nullptr;
  ASSERT_EQ(api.KVNAsmModelFileLoadFromPrcFile(prc.c_str(), nullptr, &read), KVN_SUCCESS);
  models_.push_back(read);
  EXPECT_HAS(Content(prc + ".trace.xml"), "name=\"top\" unique name=\"top.1\"");
  EXPECT_NE(api.KVNAsmModelFileLoadFromPrcFile(file_.c_str(), nullptr, &read), KVN_SUCCESS);
  EXPECT_EQ(Content(file_ + ".trace.xml").find("PRC_TYPE_ASM_ModelFile"), std::string::npos);
}

TEST_F(XmlTraceTest, HostsTraceWhatTheySee) {
  EXPECT_EQ(api.KVNXmlParsing(Load(file_), file_.c_str()), KVN_SUCCESS);
  const std::string trace = Content(file_ + ".externaltrace.xml");
  EXPECT_TRUE(trace.starts_with("<!--External application-->\n<!--process started under OS ")) << trace;
  EXPECT_HAS(trace, "    <KVNGraphRgbColorData>0.8 0.2 0.1 </KVNGraphRgbColorData>\n");
  EXPECT_HAS(trace, "<KVNAsmModelFile Unit=\"1\">\n        <KVNAsmProductOccurrence Name=\"top\"");
  api.KVNXmlParsing(Load(kModels + "part_box.stp"), file_.c_str());
  EXPECT_HAS(Content(file_ + ".externaltrace.xml"), R"( type="kKVNTypeRiBrepModel" />
                <KVNMiscMaterialPropertiesData m_dDensity="-1" />
            </KVNAsmPartDefinition>
)");
  testing::internal::CaptureStdout();
  EXPECT_EQ(api.KVNXmlParsing(nullptr, Path("none/a").c_str()), KVN_SUCCESS) << "nobody's work depends on it";
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Cannot create XML trace file " + Path("none/a") + ".externaltrace.xml\n");
}

TEST_F(XmlTraceTest, ViewsShowTheirCamerasAndLights) {
  auto camera = Prepared<KVNGraphCameraData>();
  camera.m_dXFov = 0.5;
  camera.m_bIsOrthographic = 1;
  auto light = Prepared<KVNGraphSpotLightData>();
  light.m_uiAmbientColorIndex = ~0u;
  light.m_dFallOffAngle = 0.25;
  auto scene = Prepared<KVNGraphSceneDisplayParametersData>();
  KVNEntityHandle spot;
  ASSERT_EQ(api.KVNGraphCameraCreate(&camera, &scene.m_pCamera), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGraphSpotLightCreate(&light, &spot), KVN_SUCCESS);
  scene.m_ppLights = &spot;
  scene.m_uiLightSize = 1;
  const KVNEntityHandle model = Load(file_);
  auto root = Prepared<KVNAsmModelFileData>();
  ASSERT_EQ(api.KVNAsmModelFileGet(model, &root), KVN_SUCCESS);
  ASSERT_EQ(api.KVNAsmProductOccurrenceInsertSceneDisplayParameters(*root.m_ppProductOccurrences, 1, &scene), 0);
  api.KVNAsmModelFileGet(nullptr, &root);

  api.KVNXmlParsing(model, file_.c_str());
  const std::string seen = Content(file_ + ".externaltrace.xml");
  EXPECT_HAS(seen, "<KVNGraphCamera XFov=\"0.5\"");
  EXPECT_HAS(seen, "<KVNGraphSpotLight AmbientColorIndex=\"-1\"");
  api.KVNDllActivateXMLTrace(1);
  auto data = Prepared<KVNRWParamsExportPrcData>();
  ASSERT_EQ(api.KVNAsmModelFileExportToPrcFile(model, &data, Path("b.prc").c_str(), nullptr), KVN_SUCCESS);
  const std::string held = Content(Path("b.prc.trace.xml"));
  EXPECT_HAS(held, "IsOrthographic=\"true\">\n");
  EXPECT_HAS(held, "FallOffAngle=\"0.25\" FallOffExponent=\"0\">\n");
}

TEST_F(XmlTraceTest, AnimationsShowTheirKeyFrames) {
  auto key = Prepared<KVNAnimU3DKeyFrameData>();
  key.m_dTime = 2;
  key.m_sRotation.m_dW = 1;
  char name[] = "path";
  KVNAnimU3DMotionTrackData track{sizeof track, name, 1, &key};
  KVNAnimU3DMotionResourceData resource{sizeof resource, 1, &track};
  auto channel = Prepared<KVNAnimU3DMotionInformationData>();
  ASSERT_EQ(api.KVNAnimU3DMotionResourceCreate(&resource, &channel.m_pMotionResource), KVN_SUCCESS);
  KVNEntityHandle moved, animation, library;
  ASSERT_EQ(api.KVNAnimU3DMotionInformationCreate(&channel, &moved), KVN_SUCCESS);
  auto modifier = Prepared<KVNAnimU3DAnimationModifierData>();
  modifier.m_dBlendTime = 0.1;
  modifier.m_ppChannels = &moved;
  modifier.m_uiChannelsSize = 1;
  ASSERT_EQ(api.KVNAnimU3DAnimationModifierCreate(&modifier, &animation), KVN_SUCCESS);
  auto all = Prepared<KVNAnimAnimationLibraryData>();
  all.m_ppAnimations = &animation;
  all.m_uiAnimationsSize = 1;
  ASSERT_EQ(api.KVNAnimAnimationLibraryCreate(&all, &library), KVN_SUCCESS);
  const KVNEntityHandle model = Load(file_);
  auto root = Prepared<KVNAsmModelFileData>();
  ASSERT_EQ(api.KVNAsmModelFileGet(model, &root), KVN_SUCCESS);
  ASSERT_EQ(api.KVNRootBaseAnimationLibrarySet(*root.m_ppProductOccurrences, library), KVN_SUCCESS);
  api.KVNAsmModelFileGet(nullptr, &root);

  api.KVNXmlParsing(model, file_.c_str());
  const std::string seen = Content(file_ + ".externaltrace.xml");
  EXPECT_HAS(seen, "BlendTime=\"0.10000000149011612\"");
  EXPECT_HAS(seen, "<KVNAnimU3DMotionTrackData Name=\"path\">\n");
  EXPECT_HAS(seen, "<Rotation>0 0 0 1 </Rotation>\n");
  api.KVNDllActivateXMLTrace(1);
  auto data = Prepared<KVNRWParamsExportPrcData>();
  ASSERT_EQ(api.KVNAsmModelFileExportToPrcFile(model, &data, Path("b.prc").c_str(), nullptr), KVN_SUCCESS);
  const std::string held = Content(Path("b.prc.trace.xml"));
  EXPECT_HAS(held, "BlendTime=\"0.100000001\"");
  EXPECT_HAS(held, "<PRC_TYPE_ANIM_KeyFrame t=\"2\">\n");
}

TEST_F(XmlTraceTest, PartsShowTheirFeatureTrees) {
  auto feature = kernel::Make<kernel::Feature>();
  feature->type.type = 1;
  feature->type_text = "Hole & thread";
  auto definition = kernel::Make<kernel::FeatureParameter>(), other = kernel::Make<kernel::FeatureParameter>();
  definition->type = 4;
  definition->features = {feature};
  other->type = 2;
  auto tree = kernel::Make<kernel::FeatureTree>();
  tree->parameters = {definition, other};
  const KVNEntityHandle model = Load(kModels + "part_box.stp");
  Find<kernel::ModelFile>(model)->Parts().front()->feature_trees = {tree};
  api.KVNXmlParsing(model, file_.c_str());
  EXPECT_HAS(Content(file_ + ".externaltrace.xml"), R"(
                <KVNFRMTree>
                    <KVNFRMParameter Type="FEATURE_DEFINITION">
                        <KVNFeatReferenceGeometry Type="Hole &amp; thread" />
                    </KVNFRMParameter>
                    <KVNFRMParameter />
                </KVNFRMTree>
)");
}

}  // namespace
}  // namespace kvn::test
