#include "pdf/scene/animation.h"

#include <gmock/gmock.h>
#include <kvnlibs/pdf_3d.h>

#include "frame/handles.h"
#include "kernel/animation/animation.h"
#include "kernel/model/node_names.h"
#include "pdf_test.h"
#include "pdflib/annotation3d.h"
#include "viewer.h"

namespace kvn::test {
namespace {

using kernel::Make;
using testing::ElementsAre;
using testing::HasSubstr;

class AnimationTest : public PdfTest {
 protected:
  void SetUp() override {
    PdfTest::SetUp();
    const KVNRWParamsLoadData everything = KVNReadEverything();
    ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(KVN_TEST_MODELS "/assembly.stp", &everything, &model), KVN_SUCCESS);
  }
  void TearDown() override {
    api.KVNEntityDelete(model);
    PdfTest::TearDown();
  }

  KVNPDFAnimKeyFrame KeyFrameAt(double time, double x, uint32_t interpolation, double red = -1, double scale = 1) {
    KVNMiscGeneralTransformationData place{sizeof place, {scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, scale, 0, x, 0, 0, 1}};
    KVNPDFAnimAppearanceData look{sizeof look, Rgb(red, 0, 0), 0.5, kKVNPDFRenderSolid, 0};
    auto data = Prepared<KVNPDFAnimKeyFrameData>();
    data.m_dTime = time;
    data.m_psTransformation = &place;
    if (red >= 0) data.m_psAppearance = &look;
    data.m_uiInterpolationFlags = interpolation;
    KVNPDFAnimKeyFrame frame = nullptr;
    EXPECT_EQ(api.KVNPDFAnimKeyFrameCreate(&data, &frame), KVN_SUCCESS);
    return frame;
  }
  KVNPDFAnimation AnimationOf(KVNPDFTargetEntity target, std::vector<KVNPDFAnimKeyFrame> frames) {
    auto motion_data = Prepared<KVNPDFAnimMotionData>();
    const KVNEntityHandle targets[] = {nullptr, target};
    motion_data.m_iNbTargets = 2;
    motion_data.m_ppTargets = targets;
    motion_data.m_iNbKeyFrames = static_cast<int32_t>(frames.size());
    motion_data.m_ppKeyFrames = frames.data();
    KVNPDFAnimMotion motion = nullptr;
    EXPECT_EQ(api.KVNPDFAnimMotionCreate2(&motion_data, &motion), KVN_SUCCESS);
    auto data = Prepared<KVNPDFAnimationData>();
    data.m_pcName = "Take \"apart\"";
    data.m_iNbMotions = 1;
    data.m_ppMotions = &motion;
    KVNPDFAnimation animation = nullptr;
    EXPECT_EQ(api.KVNPDFAnimationCreate(&data, &animation), KVN_SUCCESS);
    return animation;
  }
  KVNPDF3DArtwork ArtworkWith(KVNPDFAnimation animation, bool as_u3d = false) {
    const auto prc = Prepared<KVNRWParamsExportPrcData>();
    const auto u3d = Prepared<KVNRWParamsExportU3DData>();
    KVNPDF3DStream stream = nullptr;
    EXPECT_EQ(as_u3d ? api.KVNPDF3DStreamCreateFromModelFileAsU3D(document, model, &u3d, &stream)
                     : api.KVNPDF3DStreamCreateFromModelFileAsPRC(document, model, &prc, &stream, nullptr),
              KVN_SUCCESS);
    return ArtworkWith(animation, stream);
  }
  KVNPDF3DArtwork ArtworkWith(KVNPDFAnimation animation, KVNPDF3DStream stream) {
    auto data = Prepared<KVNPDF3DArtworkData>();
    data.m_pStream = stream;
    data.m_iNbAnimations = animation != nullptr;
    data.m_ppAnimations = &animation;
    KVNPDF3DArtwork artwork = nullptr;
    EXPECT_EQ(api.KVNPDF3DArtworkCreate(document, &data, &artwork), KVN_SUCCESS);
    return artwork;
  }
  pdflib::Document SavedWith(KVNPDF3DArtwork artwork) {
    auto data = Prepared<KVNPDF3DAnnotData>();
    data.m_p3DArtwork = artwork;
    EXPECT_EQ(api.KVNPDF3DAnnotCreate(document, &data, &shown), KVN_SUCCESS);
    const KVNPDFRectData rectangle{sizeof rectangle, 50, 300, 150, 380};
    page = AddPage();
    EXPECT_EQ(api.KVNPDFPageInsert3DAnnot(page, shown, &rectangle), KVN_SUCCESS);
    return Saved();
  }

  // On the page that was saved last.
  void AddLink(const KVNPDFActionStartAnimationData& start) {
    KVNPDFAction action = nullptr;
    EXPECT_EQ(api.KVNPDFActionStartAnimationCreate(&start, &action), KVN_SUCCESS);
    const auto link_data = Prepared<KVNPDFLinkData>();
    KVNPDFLink link = nullptr;
    EXPECT_EQ(api.KVNPDFLinkCreate(document, &link_data, &link), KVN_SUCCESS);
    const KVNPDFRectData rectangle{sizeof rectangle, 50, 100, 150, 120};
    EXPECT_EQ(api.KVNPDFPageInsertLink(page, link, &rectangle), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDFLinkAddAction(link, action), KVN_SUCCESS);
  }

  KVNEntityHandle model = nullptr;
  KVNPDFPage page = nullptr;
  KVNPDF3DAnnot shown = nullptr;  // what was saved last
};

// The key frames say where the part stands, the scene has it there already.
TEST_F(AnimationTest, ModelsPlayTheirOwnAnimations) {
  auto& file = *Find<kernel::ModelFile>(model);
  const kernel::NodeNames names(file);
  const auto& box =
      *std::ranges::find_if(names.nodes(), [](const auto& node) { return node.name.starts_with("blue box."); });
  auto* const occurrence = kernel::As<kernel::ProductOccurrence>(box.entity.get());
  ASSERT_TRUE(occurrence);
  const kernel::Vec3 place = occurrence->InheritedLocation()->ToMatrix().TransformPoint({});
  ASSERT_NE(place, kernel::Vec3());

  auto motion = Make<kernel::Motion>();
  const kernel::Quaternion turned{std::sqrt(0.5), 0, 0, std::sqrt(0.5)};
  const kernel::Vec3 whole{1, 1, 1};
  motion->tracks = {
      {"", {{0, place, {}, whole}, {2, place + kernel::Vec3{10, 0, 0}, {}, whole}, {4, place, turned, whole}}}};
  file.roots[0]->animations = Make<kernel::AnimationLibrary>();
  const auto add = [&](const char* name, double speed) {
    auto channel = Make<kernel::AnimationChannel>();
    channel->motion = motion;
    channel->target = Make<kernel::MarkupLinkedItem>();
    if (speed < 1) channel->target->occurrence = occurrence;
    else ASSERT_TRUE(channel->target->SetTarget(occurrence));
    auto animation = Make<kernel::Animation>();
    animation->set_name(name);
    animation->time_scale = static_cast<float>(speed);
    animation->channels = {channel};
    file.roots[0]->animations->animations.push_back(animation);
  };
  add("Swing", 2), add("Slowly", 0.1);  // of the same part: only the first one starts by itself

  for (const bool as_u3d : {false, true}) {
    SCOPED_TRACE(as_u3d);
    if (as_u3d) api.KVNPDFDocumentClose(document), api.KVNPDFDocumentCreateEmpty(&document);
    SavedWith(ArtworkWith(nullptr, as_u3d));
    auto start = Prepared<KVNPDFActionStartAnimationData>();
    start.m_p3DAnnot = shown;
    start.m_bNativeAnimation = 1;
    start.m_dStartTime = 0.25;
    start.m_dEndTime = -1;
    AddLink(start);
    const std::string log = "log(at(\"" + box.name + "\"));";
    EXPECT_EQ(RunInViewer(Saved(),
                          "var annot = getAnnots3D(0)[0]; annot.activated = true; var scene = annot.context3D;"
                          "log(scene.aAnimName); tick(0.5);" +
                              log + "tick(0.5);" + log + "link(0, 1); tick(0.25);" + log,
                          {box.name}),
              "[\"Swing\",\"Slowly\"]\n[5,0,0]\n[10,0,0]\n[5,0,0]\n");
  }
}

TEST_F(AnimationTest, PlaysInTheScene) {
  const kernel::NodeNames names(*Find<kernel::ModelFile>(model));
  const auto& nodes = names.nodes();
  const auto& box = *std::ranges::find_if(nodes, [](const auto& node) { return node.name.starts_with("blue box."); });

  const char* const wanted[] = {"blue box", "no such part"};
  KVNPDFTargetEntity** targets = nullptr;
  uint32_t* counts = nullptr;
  ASSERT_EQ(api.KVNPDFGetEntitiesFromName(model, 2, wanted, nullptr, &targets, &counts), KVN_SUCCESS);
  ASSERT_GT(counts[0], 0u);
  EXPECT_EQ(counts[1], 0u);
  EXPECT_EQ(targets[1], nullptr);

  const KVNPDF3DArtwork artwork = ArtworkWith(
      AnimationOf(targets[0][0], {KeyFrameAt(1, 0, 3, 0), KeyFrameAt(3, 10, 0, 1), KeyFrameAt(4, 20, 0, -1, 2)}));
  EXPECT_EQ(api.KVNPDFGetEntitiesFromName(nullptr, 2, nullptr, nullptr, &targets, &counts), KVN_SUCCESS);
  EXPECT_EQ(targets, nullptr);

  const std::string name = "\"" + box.name + "\"";
  const std::string look = "log(at(" + name + "), node(" + name + ").color);";
  EXPECT_EQ(RunInViewer(SavedWith(artwork),
                        "var annot = getAnnots3D(0)[0]; annot.activated = true; var scene = annot.context3D;"
                        "tick(0.5);" +
                            look + "tick(1.5);" + look + "tick(1.9);" + look + "tick(5);" + look +
                            "log(scene.stbIsPlaying, scene.aAnimName, at(\"x.999\"), at(" + name + ", 1));" +
                            "scene.playSequence(2, 2.5); tick(9);" + look,
                        {"x.999", box.name}),
            "[0,0,0] null\n"       // not yet
            "[5,0,0] [0.5,0,0]\n"  // on its way
            "[10,0,0] [1,0,0]\n"   // waits for the next key frame
            "[20,0,0] [1,0,0]\n"   // the end, where the colour stays as it was
            "false [\"Take \\\"apart\\\"\"] [0,0,0] [22,0,0]\n"
            "[7.5,0,0] [0.75,0,0]\n");
}

// Its name is one that hosts know, but no node of the scene.
TEST_F(AnimationTest, MovesWhatShowsAPart) {
  const char* const wanted[] = {"box"};
  KVNPDFTargetEntity** targets = nullptr;
  uint32_t* counts = nullptr;
  ASSERT_EQ(api.KVNPDFGetEntitiesFromName(model, 1, wanted, nullptr, &targets, &counts), KVN_SUCCESS);
  ASSERT_EQ(counts[0], 4u);
  const KVNPDF3DArtwork artwork = ArtworkWith(AnimationOf(targets[0][0], {KeyFrameAt(0, 5, 0)}));
  const std::string script = TemporaryPath(".js");
  ASSERT_EQ(api.KVNPDF3DArtworkEditAnimationJavascript(artwork, script.c_str(), 0), KVN_SUCCESS);
  EXPECT_THAT(*ReadFile(script), HasSubstr("aTargetUUIDs=[\".3\",];"));  // "first" of "near"
  api.KVNPDFGetEntitiesFromName(nullptr, 1, nullptr, nullptr, &targets, &counts);
}

TEST_F(AnimationTest, MovesTheScenesOfFilesToo) {
  const char* const wanted[] = {"blue box"};
  KVNPDFTargetEntity** targets = nullptr;
  uint32_t* counts = nullptr;
  ASSERT_EQ(api.KVNPDFGetEntitiesFromName(model, 1, wanted, nullptr, &targets, &counts), KVN_SUCCESS);
  ASSERT_GT(counts[0], 0u);
  const std::string prc = TemporaryPath(".prc"), script = TemporaryPath(".js");
  const auto options = Prepared<KVNRWParamsExportPrcData>();
  ASSERT_EQ(api.KVNAsmModelFileExportToPrcFile(model, &options, prc.c_str(), nullptr), KVN_SUCCESS);
  KVNPDF3DStream stream = nullptr;
  ASSERT_EQ(api.KVNPDF3DStreamCreateFromFile(document, prc.c_str(), 1, &stream), KVN_SUCCESS);

  const KVNPDFAnimation animation = AnimationOf(targets[0][0], {KeyFrameAt(0, 5, 0)});
  std::vector<std::string> scripts;
  for (const KVNPDF3DArtwork artwork : {ArtworkWith(animation), ArtworkWith(animation, stream)}) {
    ASSERT_EQ(api.KVNPDF3DArtworkEditAnimationJavascript(artwork, script.c_str(), 0), KVN_SUCCESS);
    scripts.push_back(*ReadFile(script));
  }
  EXPECT_THAT(scripts[0], HasSubstr("iNbTargets=1;"));
  EXPECT_EQ(scripts[0], scripts[1]);
  api.KVNPDFGetEntitiesFromName(nullptr, 1, nullptr, nullptr, &targets, &counts);
}

TEST_F(AnimationTest, LinksStartItByName) {
  const KVNPDF3DArtwork artwork = ArtworkWith(AnimationOf(nullptr, {KeyFrameAt(0, 0, 0), KeyFrameAt(2, 0, 0)}));
  SavedWith(artwork);
  auto start = Prepared<KVNPDFActionStartAnimationData>();
  ASSERT_EQ(start.m_bNativeAnimation, 0);
  start.m_pcAnimationName = "Take \"apart\"";
  start.m_p3DAnnot = shown;
  AddLink(start);
  start.m_pcAnimationName = nullptr;
  start.m_uiAnimationIndex = 0xffffffff;
  start.m_dStartTime = 1;
  start.m_dEndTime = -1;
  AddLink(start);
  EXPECT_EQ(RunInViewer(Saved(),
                        "link(0, 1); var scene = getAnnots3D(0)[0].context3D; log(scene.stbIsPlaying);"
                        "tick(9); log(scene.stbIsPlaying);"
                        "link(0, 2); tick(0.5); log(scene.stbIsPlaying); tick(0.6); log(scene.stbIsPlaying);",
                        {"x.1"}),
            "true\nfalse\ntrue\nfalse\n");
}

TEST_F(AnimationTest, HostsEditTheScript) {
  const KVNPDF3DArtwork artwork = ArtworkWith(AnimationOf(nullptr, {KeyFrameAt(0, 0, 0)}));
  const std::string path = TemporaryPath(".js");
  ASSERT_EQ(api.KVNPDF3DArtworkEditAnimationJavascript(artwork, path.c_str(), 1), KVN_SUCCESS);
  const std::string script = ReadFile(path).value_or("");
  EXPECT_THAT(script, HasSubstr("var aKeyFrames=new Array();\naKeyFrames[0]=[0,1,0,0,0,0,0,0,0,];\n"));
  ASSERT_TRUE(WriteFile(path, script + "// cam\xE9ra"));
  const pdflib::Document saved = SavedWith(artwork);
  EXPECT_THAT(pdflib::StreamOf3D(saved.page(0).Annotations().at(0))["OnInstantiate"].Text(), HasSubstr("// caméra"));
  EXPECT_NE(api.KVNPDF3DArtworkEditAnimationJavascript(artwork, "/no/such/folder/a.js", 1), KVN_SUCCESS);
}

TEST_F(AnimationTest, RefusesWhatItCantMove) {
  const kernel::NodeNames names(*Find<kernel::ModelFile>(model));
  const auto& shown = *std::ranges::find_if(names.nodes(), [](const auto& node) { return node.father.get(); });
  auto target = Prepared<KVNPDFTargetEntityData>();
  KVNPDFTargetEntity made = nullptr;
  EXPECT_EQ(api.KVNPDFTargetEntityCreate(&target, &made), KVN_INVALID_ENTITY_NULL);
  target.m_pEntity = HandleOf(shown.entity);
  EXPECT_EQ(api.KVNPDFTargetEntityCreate(&target, &made), KVNPDF_BAD_PARAMETERS);

  auto motion = Prepared<KVNPDFAnimMotionData>();
  const KVNEntityHandle targets[] = {model};
  motion.m_iNbTargets = 1;
  motion.m_ppTargets = targets;
  EXPECT_EQ(api.KVNPDFAnimMotionCreate(&motion, &made), KVN_ERROR);

  auto animation = Prepared<KVNPDFAnimationData>();
  const KVNPDFAnimMotion motions[] = {nullptr};
  animation.m_iNbMotions = 1;
  animation.m_ppMotions = motions;
  EXPECT_EQ(api.KVNPDFAnimationCreate(&animation, &made), KVNPDF_ANIMATION_NULL_MOTION);
}

struct Sample {
  double time, x;
  double camera = 0;
  double red = 0;
  double turn = 1;
  uint32_t interpolation = kKVNPDFInterpolateTransformation | kKVNPDFInterpolateCamera;
};

std::vector<double> TimesKept(const std::vector<Sample>& samples) {
  std::vector<kernel::Ref<pdf::KeyFrame>> frames;
  for (const Sample& sample : samples) {
    auto frame = Make<pdf::KeyFrame>();
    frame->time = sample.time;
    frame->interpolation = sample.interpolation;
    frame->transformation.emplace();
    frame->transformation->m[12] = sample.x;
    frame->transformation->m[0] = sample.turn;
    frame->appearance = {{sample.red, 0, 0}, 1, 1, false};
    frame->camera.emplace();
    frame->camera->to_world[9] = sample.camera;
    frames.push_back(frame);
  }
  Reduce(frames);
  std::vector<double> times;
  for (const auto& frame : frames) times.push_back(frame->time);
  return times;
}

TEST(KeyFramesTest, OnlyThoseOnTheWayAreLeftOut) {
  EXPECT_THAT(TimesKept({{0, 0}, {1, 2}}), ElementsAre(0, 1));
  EXPECT_THAT(TimesKept({{0, 0}, {1, 2}, {2, 4}, {3, 6}}), ElementsAre(0, 3));
  EXPECT_THAT(TimesKept({{0, 5}, {1, 5}, {2, 5}}), ElementsAre(0, 2));
  EXPECT_THAT(TimesKept({{0, 0}, {1, 2}, {2.5, 4}, {3, 6}}), ElementsAre(0, 1, 2.5, 3));
  EXPECT_THAT(TimesKept({{0, 0}, {0.333, 1}, {0.664, 2}}), ElementsAre(0, 0.664));    // equal steps, rounded
  EXPECT_THAT(TimesKept({{0, 0}, {1, 1}, {2, 3}, {3, 6}}), ElementsAre(0, 1, 2, 3));  // it accelerates
  EXPECT_THAT(TimesKept({{0, 0}, {1, 1}, {2, 2}, {3, 1}, {4, 0}}), ElementsAre(0, 2, 4));
  // What else happens on the way isn't lost.
  EXPECT_THAT(TimesKept({{0, 0, 0}, {1, 1, 7}, {2, 2, 0}}), ElementsAre(0, 1, 2));
  EXPECT_THAT(TimesKept({{0, 0, 0, 0}, {1, 1, 0, 1}, {2, 2, 0, 0}}), ElementsAre(0, 1, 2));
  EXPECT_THAT(TimesKept({{0, 0, 0, 0, 1}, {1, 1, 0, 0, 2}, {2, 2, 0, 0, 3}}), ElementsAre(0, 1, 2));
  // Without interpolation the part jumps at each key frame.
  EXPECT_THAT(TimesKept({{0, 0, 0, 0, 1, 0}, {1, 1, 0, 0, 1, 0}, {2, 2, 0, 0, 1, 0}}), ElementsAre(0, 1, 2));
}

}  // namespace
}  // namespace kvn::test
