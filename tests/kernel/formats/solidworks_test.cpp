// Parts and assemblies of SolidWorks.
#include <filesystem>

#include "base/packing.h"
#include "base/report.h"
#include "frame/handles.h"
#include "host.h"
#include "kernel/formats/described/described.h"
#include "kernel/formats/incremental_load.h"
#include "kernel/formats/made_files.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/formats/solidworks/displayed.h"
#include "kernel/geometry/surface.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/view.h"
#include "kernel/model/held_components.h"
#include "kernel/model/unloading.h"

namespace kvn::kernel {
namespace {

using SolidWorksTest = MadeFilesTest;

// A small ball and, a bit away, a large one: configurations of the same part.
std::string SolidWorksAssembly(const std::string& drawn = "") {
  // Ball-1 is Small at the origin, Ball-2 is Large and 0.1 along x, which Seen tells as 100, and
  // Ball-3 is suppressed, so it must not be seen. The path leads to D:, but the tests write
  // ball.sldprt beside the assembly. What the assembly draws itself comes in by the parameter.
  return SolidWorksFile({{"Contents/DisplayLists", drawn},
                         {"swXmlContents/COMPINSTANCETREE",
                          "<a><swFile id='f' swPath='D:\\Ball.SLDPRT' swDocType='PART'/>"
                          "<swFile id='g' swDocType='ASSEMBLY'/>"
                          "<swModel id='m' swFileRef='f' swConfigurationName='Small'/><swModel id='n' swFileRef='f' "
                          "swConfigurationId='2' swConfigurationName='Large'/><swModel id='o' swFileRef='g'>"
                          "<swReference swName='Ball' swReferenceNumber='1' swID='21' swModelRef='m'/>"
                          "<swReference swName='Ball' swReferenceNumber='2' swID='22' swModelRef='n' "
                          "swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0.1 0 0 1'/>"
                          "<swReference swName='Ball' swReferenceNumber='3' swModelRef='n' swSuppressed='YES'/>"
                          "</swModel><swConfiguration swID='0' swName='Default' swModelRef='o'/></a>"}});
}

// The mesh of a ball: its poles and their normals.
std::string DrawnBall(float radius) {
  // Both lists begin alike. The first has two points of three floats, the second 24 zero bytes for
  // two normals of the same size. The poles suffice to tell how large the ball is, and by this the
  // tests pair drawings with bodies.
  const std::string list = BytesOf(12u, 100u, 2u, 2u);
  return list + BytesOf(0.f, 0.f, radius, 0.f, 0.f, -radius) + list + std::string(24, '\0');
}

TEST_F(SolidWorksTest, Configurations) {
  // Configuration 2 has balls of 20 and 30, but the lists draw one of 20 alone, so the larger one
  // counts as hidden. They belong to Large, the configuration that was used last.
  const std::string part = Write(
      "ball.sldprt", SolidWorksFile({{"swXmlContents/Features",
                                      "<a><swConfiguration swID='0' swName='Small'/>"
                                      "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                                     {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                                     {"Contents/Config-2-Partition", SolidWorksBalls({"0.02", "0.03"})},
                                     {"Contents/DisplayLists", DrawnBall(0.02f)}}));
  const LoadedModel open = Read(part);
  EXPECT_EQ(open.status, ReadStatus::SeveralModels);
  EXPECT_THAT(NamesBelow(*open.model->roots.at(0)), testing::ElementsAre("ball", " Small", " Large"));
  EXPECT_THAT(Seen(open), testing::ElementsAre("0 0 0 r20"));
  // Case doesn't matter in the name. The ball of 10 is shown although the lists don't draw it,
  // since they are those of Large.
  options_.entries = {"small"};
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r10"));
  options_.entries = {"Medium"};
  EXPECT_EQ(Read(part).status, ReadStatus::NoSuchEntry);

  // Components come in the configuration that the assembly uses.
  options_.entries.clear();
  // Each component picks its configuration from the same file, whichever was used last. With
  // Large, the hidden ball of 30 stays away here too.
  const LoadedModel assembly = Read(Write("two.sldasm", SolidWorksAssembly()));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10", "100 0 0 r20"));
}

// The third one was hidden.
TEST_F(SolidWorksTest, BodiesAreCalledAsTheirDrawings) {
  const auto name = [](const std::string& text) {
    return BytesOf(1u, 6u, 0u, 1u, 0u) + "\xFF\xFE\xFF" + static_cast<char>(text.size()) + Wide(text);
  };
  // The drawings come in another order than the bodies, Large before Small, so names have to be
  // found by shape and not by position. The ball of 30 has no drawing and is left out.
  const LoadedModel part = Read(
      Write("balls.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01", "0.02", "0.03"})},
                                            {"Contents/DisplayLists", "-" + DrawnBall(0.02f) + name("Large") + "-" +
                                                                          DrawnBall(0.01f) + name("Small")}})));
  EXPECT_THAT(Seen(part), testing::ElementsAre("0 0 0 r10", "0 0 0 r20"));
  const auto& items = part.model->roots.at(0)->part->items;
  EXPECT_EQ(items.at(0)->name(), "Small");
  EXPECT_EQ(items.at(1)->name(), "Large");
}

// The body has none, or that of the part, which was blue until its designer changed it.
TEST_F(SolidWorksTest, FacesAreColoredAsTheirDrawings) {
  // Colours have red in the lowest byte: 0xFF8000 is red 0, green 0x80 = 128 and blue 0xFF, the
  // colour expected below.
  const std::string text = "\xFF\xFE\xFF\1",
                    look = text + Wide("T") + text + Wide("A") + "\2" + BytesOf(0xFF8000u, 1.f, 0u),
                    mesh = BytesOf(4u, 8u, 2u) + DrawnBall(0.01f),
                    numbers = BytesOf<uint32_t>(70, 0, 1, UINT32_MAX, 0, 5);
  // The attribute of the ball, 0 0 1, and the 0xFF0000 of the part are the same blue. A colour
  // that merely repeats that of the part has to give way to what the drawing tells.
  const std::string blue = SolidWorksStream(BallWith("SDL/TYSA_COLOUR", "11 0 0", "83 3 11 0 0 1")),
                    empty = "\xFF\xFE\xFF" + std::string(1, '\0'),
                    whole = "moVisualProperties_c" + BytesOf<uint32_t>(0xFF0000, 0, 0) + empty + empty;
  // The look stands behind the mesh in the first lists, and before it, after moAmbientLight_c, in
  // the second. Both orders have to give the face the same colour.
  for (const auto& [body, lists] : {std::pair(SolidWorksBalls({"0.01"}), mesh + look + numbers),
                                    std::pair(blue, "moAmbientLight_c" + look + mesh + numbers)}) {
    const LoadedModel part = Read(Write("ball.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", body},
                                                                       {"Contents/Config-0", whole},
                                                                       {"Contents/DisplayLists", lists}})));
    const auto* const ball = As<BrepModel>(part.model->roots.at(0)->part->items.at(0).get());
    const Graphics* const face = ball->brep->FaceGraphics(0);
    ASSERT_TRUE(face);
    EXPECT_EQ(ColorOf(*Tables().StyleAt(face->style)), (Color{0, 128 / 255.f, 1}));
  }
}

// The first was made into the built one, the second is as it came, the third was deleted.
TEST_F(SolidWorksTest, ImportedBodiesBesideBuiltOnes) {
  // The built ball and the first imported one are of the same size, and 10 must come out once. 20
  // is drawn but stands in LocalBodies alone, so it is taken from there. 30 isn't drawn and stays
  // away.
  const std::string imported = SolidWorksBalls({"0.01"}) + SolidWorksBalls({"0.02"}) + SolidWorksBalls({"0.03"});
  const LoadedModel part =
      Read(Write("balls.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                                                 {"Config-0-FeatureBodies/LocalBodies", imported},
                                                 {"Contents/DisplayLists", DrawnBall(0.01f) + DrawnBall(0.02f)}})));
  EXPECT_THAT(Seen(part), testing::ElementsAre("0 0 0 r10", "0 0 0 r20"));
}

TEST_F(SolidWorksTest, Materials) {
  // The tree is UTF-16 with its byte order mark. Its names have a prefix before a bar, while the
  // part says just ABS, so they have to be matched by what follows the bar.
  const std::string materials =
      "\xFF\xFE" + Wide(
                       "<a><material name='Mine|Steel'><DENS value='1'/></material><material name='Mine|ABS'>"
                       "<EX value='2e9'/><SIGXT value='3e7'/><DENS value='1020'/></material></a>");
  const LoadedModel part =
      Read(Write("ball.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                                                {"swXmlContents/KeyWords", "<Configuration id='0' Material='ABS'/>"},
                                                {"swXmlContents/MATERIALTREE", materials}})));
  const auto* const material =
      Tables().physical_materials.At(part.model->roots.at(0)->part->graphics()->physical_material);
  ASSERT_TRUE(material);
  EXPECT_EQ(material->values,
            (PhysicalMaterialValues{"ABS", 1020, PhysicalMaterialValues::Isotropic, {2e9, 0, 0, 0, 0, 0, 0, 3e7}}));
}

// Components have the properties of their configuration, and of their file what that leaves open.
TEST_F(SolidWorksTest, PropertiesOfComponents) {
  const auto property = [](const std::string& name, const std::string& value) {
    return "<property name='" + name + "'><lpstr>" + value + "</lpstr></property>";
  };
  // Number is both in the configuration and, as NUMBER, in the file: names are compared without
  // regard to case and the configuration wins. Vendor comes from the file, as the configuration
  // has none. Price is blank and doesn't count.
  Write("ball.sldprt",
        SolidWorksFile(
            {{"swXmlContents/Features", "<a><swConfiguration swID='2' swName='Large'/></a>"},
             {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})},
             {"Contents/Config-2", "moVisualProperties_c" + BytesOf<uint32_t>(0xFF, 0, 0xC0C0C0) + "\xFF\xFE\xFF" +
                                       '\0' + "\xFF\xFE\xFF\1" + Wide("A") + BytesOf<double>(1, 1, 1, 1, 0.75, 0)},
             {"docProps/Config-2-Properties.xml", "<a>" + property("Number", "B-2") + "</a>"},
             {"docProps/custom.xml",
              "<a>" + property("NUMBER", "B") + property("Vendor", "me") + property("Price", " ") + "</a>"}}));
  // Model o refers to m, which is described after it, so the order of models must not matter.
  const LoadedModel assembly = Read(Write(
      "one.sldasm", SolidWorksFile({{"swXmlContents/COMPINSTANCETREE",
                                     "<a><swFile id='f' swPath='D:\\Ball.SLDPRT' swDocType='PART'/><swModel id='o'>"
                                     "<swReference swName='Ball' swReferenceNumber='1' swID='21' swModelRef='m' "
                                     "swFlexible='YES' swExcludeFromBOM='YES'/>"
                                     "<swProperty swReference='Ball-1@one' swColor='65280 0 0 1 1 1 1 0 0'/></swModel>"
                                     "<swModel id='m' swFileRef='f' swConfigurationId='2' swConfigurationName='Large'/>"
                                     "<swConfiguration swID='0' swName='Default' swModelRef='o'/></a>"}})));
  const ProductOccurrence& ball = Child(*assembly.model->roots.at(0), 0);
  // 65280 is 0x00FF00, green, and was chosen for this component. It goes before the 0xFF, red, of
  // the part.
  EXPECT_EQ(ColorOf(ball), (Color{0, 1, 0}));
  // The fifth of the doubles, 0.75, is how much shines through: 255 × 0.25 = 63.75, rounded to 64.
  EXPECT_EQ(Tables().StyleAt(FirstItem(ball).graphics()->style)->transparency, 64);
  std::vector<std::string> told;
  for (const Ref<Attribute>& attribute : ball.InheritedAttributes())
    told.push_back(TextOf(attribute->title) + ": " + std::get<std::string>(attribute->values.at(0).value));
  EXPECT_THAT(told, testing::ElementsAre("Exclude from BOM: Yes", "SW-Configuration Name: Large", "Number: B-2",
                                         "SW-File Name: ball", "Vendor: me"));
  EXPECT_EQ(FlexibleComponents(*assembly.model->roots[0]), Components{&Child(*assembly.model->roots[0], 0)});
  std::filesystem::remove(folder_ + "ball.sldprt");
  // Without the file, two of the five remain, as much as the description of the assembly can tell.
  EXPECT_EQ(Child(*Read(folder_ + "one.sldasm").model->roots.at(0), 0).InheritedAttributes().size(), 2u)
      << "which configuration of the missing file";
  // This is still the component of the first reading, so the removal of the file doesn't touch it.
  // The node is the swID of the reference, not the number in its name.
  const auto* const information = ball.information()->Specific<SolidWorksInformation>();
  ASSERT_TRUE(information);
  EXPECT_EQ(information->node, "21");
  EXPECT_EQ(information->configuration, 2);
}

// The length is one byte and counts the bytes of the text, each of which has to be one character,
// such as \xB1 for the plus-minus sign.
std::string TextOfDrawing(const std::string& text) {
  return "\xFF\xFE\xFF" + std::string(1, static_cast<char>(text.size())) + Wide(text);
}

// Along y, with z up.
std::string Words(double y, const std::string& text) {
  // After the place come 13 doubles: the direction of the words (0, 1, 0), their up (0, 0, 1), the
  // way to the reader (1, 0, 0), three zeros and a one. So texts lie in the plane x = 0 and begin
  // at y, in metres.
  return BytesOf(0u, 18u, 0., y, 0., 1u, '\1') + BytesOf<double>(0, 1, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 1) +
         BytesOf('\0', 0., 0u, TextOfDrawing(text), uint16_t{1}, 1u, 0.01f, 1u);
}
std::string Sign(double y, const std::string& library, const std::string& name) {
  // Like Words, but with a library and a name in place of free text: MOD and DIAM make a diameter,
  // GTOL and POSI the sign of a position tolerance.
  return BytesOf(0u, 19u, 0., y, 0., 1u, '\1') + BytesOf<double>(0, 1, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 1) +
         BytesOf('\0', 0., 0.004, TextOfDrawing(library), TextOfDrawing(name));
}

std::string Box(double y) {
  // The first corner stands again at the end, so that i + 1 needs no wrapping for the fourth side.
  // The box is 0.01 wide and 0.005 high.
  const double corners[][2] = {{y, 0}, {y + 0.01, 0}, {y + 0.01, 0.005}, {y, 0.005}, {y, 0}};
  std::string lines;
  for (int i = 0; i < 4; ++i)
    lines += BytesOf(80u, 4u) +
             BytesOf<double>(0, corners[i][0], corners[i][1], 0, corners[i + 1][0], corners[i + 1][1]) + '\0';
  return lines;
}

// In a view, about a mesh of a face unless told otherwise.
std::string DrawnAnnotation(uint32_t view, uint32_t kind, const std::string& drawing,
                            const std::string& subjects = BytesOf(1u, 70u)) {
  // The view is given by the number that orientations have and that saved views list in IdsToShow.
  // Kind 1 gives dimensions in these tests, 2 notes, datums and tolerance frames. The subjects
  // begin with a count, and numbers of meshes follow: by default one, mesh 70.
  return BytesOf(78u, 12u, 0xFFu, uint16_t{}, -1.f, UINT32_MAX, 0u, TextOfDrawing("CONTINUOUS"), 40u, 29u, view, kind,
                 1u, 0u, subjects, 0u, 0u, 3u, 0u, 126u, 10u, 0.003, 0u, 0., 0.001, 0u, TextOfDrawing("Arial"), 1., 0.,
                 drawing, 56u, 30u, 1., 0., 0., 1u);
}

std::string DrawnComponent(const std::string& name, double x, const std::string& configuration, uint32_t suppressed) {
  // The place is in metres. All components come from the same file, and a last number that isn't 0
  // suppresses them.
  return TextOfDrawing(name) + BytesOf('\0', x, 0., 0., 1.) + std::string(82, '\0') + TextOfDrawing(configuration) +
         std::string(12, '\0') + TextOfDrawing("Ball") + TextOfDrawing("D:\\Ball.SLDPRT") + std::string(24, '\0') +
         BytesOf(suppressed);
}

// A camera or an orientation that looks from the end of x, with z up.
const std::string kFromRight = '\1' + BytesOf<double>(0, 0, 1, 1, 0, 0, 0, 1, 0) + std::string(67, '\0');
std::string DrawnOrientation(const std::string& name, uint32_t number, const std::string& camera) {
  // The number is what annotations give as their view. A camera begins with 1 and has 1 + 72 + 67
  // = 140 bytes. Where callers pass 68 zero bytes, the first one stands for that 1 and the nine
  // doubles are left out.
  return TextOfDrawing(name) + BytesOf<uint32_t>(number, 0, 0, 0) + TextOfDrawing("name=" + name) + camera;
}

Vec3 SideSeen(const View& view) {
  const Camera& camera = *view.scene_display_parameters->camera;
  // Points from what is looked at to the camera, so a view from the end of x gives (1, 0, 0) at
  // any distance.
  return Normalized(camera.location - camera.look_at);
}

TEST_F(SolidWorksTest, Annotations) {
  // First a saved view, Hole, that shows 9 and 8, then the orientation *Right with number 8. Of
  // the four annotations one lies at y = 5, far from the ball, and one has plain text in place of
  // a drawing.
  const std::string lists =
      BytesOf<uint32_t>(1, 1) + BytesOf<double>(0, 0, 0, 0.01, 0.01, 0.01, -0.01, -0.01, -0.01) +
      TextOfDrawing("Hole") + kFromRight + TextOfDrawing("templatewidth=1") + "a picture" +
      TextOfDrawing("IdsToShow=9 8 ") + TextOfDrawing("*Right") + BytesOf<uint32_t>(8, 1, 0, 0) +
      TextOfDrawing("name=*Right") + kFromRight +
      DrawnAnnotation(8, 1,
                      Words(0, "2X ") + Sign(0.02, "MOD", "DIAM") + Words(0.024, " 12.5\xB1") + Words(0.044, "0.3")) +
      DrawnAnnotation(9, 2, Sign(0, "GTOL", "POSI") + Words(0.01, ".25") + Words(0.02, "A") + Words(0.03, "B")) +
      DrawnAnnotation(8, 1, Words(5, "far away")) + DrawnAnnotation(7, 2, "unknown") + BytesOf<uint32_t>(4, 8, 2) +
      BytesOf(1u, UINT32_MAX, uint16_t{}, 70u, 0u, 0u, 5u);
  // Static, as a lambda without captures can't reach a local variable otherwise.
  static std::vector<std::string> reports;
  SetReportSink([](Severity, const char*, const char* text) { reports.emplace_back(text); });
  const LoadedModel loaded = Read(Write(
      "ball.sldprt",
      SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})}, {"Contents/DisplayLists", lists}})));
  SetReportSink(nullptr);
  EXPECT_THAT(reports, testing::Contains(testing::HasSubstr("Annotations that can't be read: 1")));
  EXPECT_THAT(reports, testing::Contains(testing::HasSubstr("far from the model are left out: 1")));

  const PartDefinition& part = *loaded.model->roots.at(0)->part;
  const std::vector<const Markup*> markups = MarkupsOf(part.annotations);
  ASSERT_EQ(markups.size(), 2u);
  const auto* const hole = As<DimensionMarkup>(markups[0]);
  ASSERT_TRUE(hole && hole->first_value);
  // The drawing reads 2X, a diameter sign, 12.5± and 0.3, in pieces from left to right. The count
  // becomes the prefix, the sign the type, and the 0.3 behind the plus-minus sign the tolerance,
  // downwards -0.3.
  EXPECT_EQ(hole->prefix, "2X");
  EXPECT_EQ(hole->dimension_type, DimensionType::Diameter);
  EXPECT_EQ(hole->first_value->value, 12.5);
  EXPECT_EQ(hole->first_value->lower_tolerance, -0.3);
  ASSERT_TRUE(hole->reading);
  EXPECT_EQ(hole->reading->Z(), (Vec3{1, 0, 0}));
  ASSERT_EQ(hole->linked_items.size(), 1u);
  EXPECT_EQ(As<ReferenceOnTopology>(hole->linked_items[0]->target())->indices, std::vector<uint32_t>{0});
  const auto* const gdt = As<GdtMarkup>(markups[1]);
  ASSERT_TRUE(gdt);
  EXPECT_THAT(FrameTexts(gdt->Rows()), testing::ElementsAre("⌖", ".25", "A", "B"));

  ASSERT_EQ(part.views.size(), 2u);
  EXPECT_EQ(part.views[0]->name(), "*Right");
  // *Right has what names 8 as its view. Hole has both, as its IdsToShow lists 9 and 8, although
  // no orientation has the number 9.
  EXPECT_EQ(part.views[0]->annotations, (std::vector<Ref<AnnotationEntity>>{part.annotations[0]}));
  EXPECT_EQ(part.views[1]->name(), "Hole");
  EXPECT_EQ(part.views[1]->annotations, part.annotations);
  EXPECT_EQ(part.views[1]->scene_display_parameters->camera->up, (Vec3{0, 0, 1}));
  EXPECT_EQ(SideSeen(*part.views[1]), (Vec3{1, 0, 0}));
}

TEST_F(SolidWorksTest, WhatStandsInABoxIsBasicOrADatum) {
  // First a record of an unknown kind, then one that begins like an annotation and breaks off.
  // Neither may end the search: the box behind them still has to be found.
  const std::string unknown =
      BytesOf(99u, 99u, 1.0) + BytesOf(78u, 12u, 0u, uint16_t{}, -1.f, UINT32_MAX, 0u, TextOfDrawing(""));
  const std::string lists = DrawnAnnotation(8, 1, Words(0, "50") + unknown + Box(0)) +
                            DrawnAnnotation(8, 2, Words(0, "A") + Box(0)) + DrawnAnnotation(8, 2, Words(0, "A"));
  const LoadedModel loaded = Read(Write(
      "ball.sldprt",
      SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})}, {"Contents/DisplayLists", lists}})));
  ASSERT_TRUE(loaded.model);
  const std::vector<const Markup*> markups = MarkupsOf(loaded.model->roots.at(0)->part->annotations);
  ASSERT_EQ(markups.size(), 3u);
  const auto* const basic = As<DimensionMarkup>(markups[0]);
  ASSERT_TRUE(basic);
  EXPECT_EQ(basic->value, 50);
  EXPECT_EQ(basic->prefix + basic->suffix, "[]");
  // The same A is a datum in a box and mere text without one.
  EXPECT_EQ(markups[1]->type(), MarkupType::Datum);
  EXPECT_EQ(markups[2]->type(), MarkupType::Text);
}

TEST_F(SolidWorksTest, NotesThatTurnToTheViewerAreSeenFromTheLastPose) {
  // Where Words has a 1 and axes, this has 0 and no directions. So nothing in the note tells from
  // where it is to be read.
  const std::string note =
      BytesOf(0u, 18u, 0., 0., 0., 0u, 0., 0u) + TextOfDrawing("DEBURR") + BytesOf(uint16_t{0}, 1u);
  // Neither orientation has a camera of its own. The one that follows *Top is the last pose.
  const std::string lists = DrawnOrientation("Notes", 7, std::string(68, '\0')) +
                            DrawnOrientation("*Top", 8, std::string(68, '\0')) + kFromRight + TextOfDrawing("") +
                            DrawnAnnotation(7, 2, note) + DrawnAnnotation(8, 1, Words(0, "5"));
  const LoadedModel loaded = Read(Write("two.sldasm", SolidWorksAssembly(lists)));
  ASSERT_TRUE(loaded.model);
  const std::vector<Ref<View>>& views = loaded.model->roots.at(0)->views;
  ASSERT_EQ(views.size(), 2u);
  // Notes takes the last pose, from the end of x, for its camera and its plane. *Top is seen from
  // above, as its name tells, though its dimension faces x.
  EXPECT_EQ(SideSeen(*views[0]), (Vec3{1, 0, 0}));
  EXPECT_EQ(views[0]->plane->frame().placement.Z(), (Vec3{1, 0, 0}));
  EXPECT_EQ(SideSeen(*views[1]), (Vec3{0, 0, 1}));
}

TEST_F(SolidWorksTest, DatumsAreSeenWithTheFramesThatTheyHangOn) {
  const auto datum = [](double y) {
    const std::string stem = BytesOf(80u, 4u) + BytesOf<double>(0, y, 0, 0, y, -0.01) + '\0';
    return DrawnAnnotation(8, 2, Words(y, "A") + stem + Box(y));
  };
  // The box of the frame reaches from y = 0 to 0.01 with its lower side at z = 0. The first datum,
  // at 0.005, has the top of its stem there, the second, at 0.05, stands apart.
  const std::string lists = DrawnOrientation("*Top", 8, kFromRight) + DrawnOrientation("Datums", 9, kFromRight) +
                            datum(0.005) + datum(0.05) + DrawnAnnotation(9, 2, Sign(0, "GTOL", "FLAT") + Box(0));
  const LoadedModel loaded = Read(Write("two.sldasm", SolidWorksAssembly(lists)));
  ASSERT_TRUE(loaded.model);
  const ProductOccurrence& assembly = *loaded.model->roots.at(0);
  const std::vector<Ref<AnnotationEntity>>& all = assembly.annotations;
  ASSERT_EQ(all.size(), 3u);
  ASSERT_EQ(assembly.views.size(), 2u);
  // Both datums name view 8, yet the first moves to view 9, to the frame that it touches. The
  // other stays.
  EXPECT_THAT(assembly.views[0]->annotations, testing::ElementsAre(all[1]));
  EXPECT_THAT(assembly.views[1]->annotations, testing::ElementsAre(all[0], all[2]));
}

TEST_F(SolidWorksTest, TextsAreReadableInTheirOwnOrientation) {
  // The nine doubles go row by row, and the columns are right, up and the way to the viewer. In
  // kFromRight these are (0, 1, 0), (0, 0, 1) and (1, 0, 0), here (0, -1, 0), (0, 0, -1) and (1,
  // 0, 0): the same side, but with z down.
  const std::string on_its_head = '\1' + BytesOf<double>(0, 0, 1, -1, 0, 0, 0, -1, 0) + std::string(67, '\0');
  const std::string from_left = '\1' + BytesOf<double>(0, 0, -1, -1, 0, 0, 0, 1, 0) + std::string(67, '\0');
  const struct {
    std::string orientation, saved;
    Vec3 right;
  } cases[] = {{on_its_head, "", {0, -1, 0}},         // nobody else sees it: the text turns
               {on_its_head, kFromRight, {0, 1, 0}},  // a saved view has to be readable too
               {kFromRight, from_left, {0, 1, 0}}};   // which it can't be from behind
  for (const auto& [orientation, saved, right] : cases) {
    const std::string view =
        TextOfDrawing("Saved") + saved + TextOfDrawing("templatewidth=1") + TextOfDrawing("IdsToShow=8 ");
    const std::string lists =
        (saved.empty() ? "" : view) + DrawnOrientation("Sizes", 8, orientation) + DrawnAnnotation(8, 1, Words(0, "5"));
    const LoadedModel loaded = Read(Write("two.sldasm", SolidWorksAssembly(lists)));
    ASSERT_TRUE(loaded.model);
    const ProductOccurrence& assembly = *loaded.model->roots.at(0);
    const Placement seen = assembly.views.at(0)->plane->frame().placement;
    const Placement written = MarkupsOf(assembly.annotations).at(0)->reading.value();
    // The plane of the view and the reading of the text have to agree. Z stays (1, 0, 0) in all
    // three cases, even where the saved view looks from behind.
    for (const Placement& place : {seen, written}) {
      EXPECT_EQ(place.x, right);
      EXPECT_EQ(place.Z(), (Vec3{1, 0, 0}));
    }
  }
}

// What comes behind the lights belongs to the components.
TEST_F(SolidWorksTest, AssembliesWithoutDescriptionAreAsTheyWereDrawn) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/><swConfiguration swID='2' swName='Large'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  // Pattern1@ looks like the start of a component but has nothing of one behind it. Ball-1 is
  // suppressed: it keeps its place in the tree but shows nothing. The path with a slash leads to a
  // ball within another component, which isn't a child of this assembly.
  const std::string drawn = TextOfDrawing("Pattern1@") + DrawnComponent("Ball-1@all", 0, "Small", 1) +
                            DrawnComponent("Ball-3@all", 0.2, "Large", 0) +
                            DrawnComponent("two-1@all/Ball-2@two", 0.3, "Large", 0);
  // The tree is there but empty, so structure, places and configurations have to come from what
  // was drawn.
  const LoadedModel assembly = Read(
      Write("all.sldasm", SolidWorksFile({{"Contents/DisplayLists", drawn}, {"swXmlContents/COMPINSTANCETREE", ""}})));
  EXPECT_THAT(NamesBelow(*assembly.model->roots.at(0)), testing::ElementsAre("all", " Ball-1", " Ball-3"));
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("200 0 0 r20"));
}

TEST_F(SolidWorksTest, AssembliesHaveAnnotationsOfTheirOwn) {
  // Four subjects and 800 bytes behind their numbers: the drawing of the annotation begins much
  // later than with a single mesh, and has to be found nonetheless.
  const std::string bolts = BytesOf(4u, 70u, 71u, 72u, 73u) + std::string(800, '@');  // with their names
  // From above has an empty IdsToShow, which means no annotations rather than all of them. The
  // second dimension, 5, stands behind moAmbientLight_c, so it must not become one of the
  // assembly.
  const std::string lists = TextOfDrawing("Overall") + std::string(68, '\0') + TextOfDrawing("templatewidth=1") +
                            TextOfDrawing("IdsToShow=8 ") + TextOfDrawing("From above") + std::string(68, '\0') +
                            TextOfDrawing("templatewidth=1") + TextOfDrawing("IdsToShow=") +
                            DrawnAnnotation(8, 1, Words(0, "120"), bolts) + "moAmbientLight_c" +
                            DrawnAnnotation(8, 1, Words(0, "5"));
  const LoadedModel loaded = Read(Write("two.sldasm", SolidWorksAssembly(lists)));
  ASSERT_TRUE(loaded.model);
  const ProductOccurrence& assembly = *loaded.model->roots.at(0);
  ASSERT_EQ(assembly.annotations.size(), 1u);
  EXPECT_EQ(assembly.annotations[0]->name(), "120");
  ASSERT_EQ(assembly.views.size(), 2u);
  EXPECT_EQ(assembly.views[0]->annotations, assembly.annotations);
  EXPECT_EQ(assembly.views[1]->name(), "From above");
  EXPECT_TRUE(assembly.views[1]->annotations.empty());
}

TEST_F(SolidWorksTest, ClearestGlassIsSeen) {
  // The fifth double is how much shines through, here all. Taken at its word that would be an
  // alpha of 0, and the part couldn't be seen.
  const std::string look = "moVisualProperties_c" + BytesOf<uint32_t>(0xFFFFFF, 0, 0) + "\xFF\xFE\xFF" + '\0' +
                           "\xFF\xFE\xFF" + '\0' + BytesOf<double>(1, 0, 0, 0.3, 1, 0);
  EXPECT_GT(solidworks::LookOfPart(look).alpha, 0);
}

// What features and their values begin with. The first of a class says its name, all others have its number.
std::string Named(const std::variant<std::string, uint16_t>& kind, const std::string& name, uint32_t number,
                  uint32_t type = 0) {
  // A name goes with 0xFFFF, a 1 and its length, a number with its highest bit set: 5 becomes
  // 0x8005.
  const auto* const text = std::get_if<std::string>(&kind);
  return (text ? BytesOf<uint16_t>(0xFFFF, 1, text->size()) + *text
               : BytesOf<uint16_t>(std::get<uint16_t>(kind) | 0x8000)) +
         "\5\x80\xFF\xFE\xFF" + static_cast<char>(name.size()) + Wide(name) + BytesOf<uint32_t>(0, type, number, 0);
}
// The sketch, if there is one, stands before it.
std::string FeatureOf(const std::string& named, uint16_t sketch = 0, bool is_suppressed = false) {
  // A count of 0 or 1 goes before the number of the sketch, and with 0 that number is left out.
  return named + BytesOf(0u, uint16_t{}, static_cast<uint16_t>(sketch > 0)) +
         (sketch > 0 ? BytesOf(sketch) : std::string()) + BytesOf<uint32_t>(0, is_suppressed, 0);
}
std::string Value(const std::string& name, double value) {
  return Named("moLengthParameter_c", name, UINT32_MAX) + BytesOf(uint16_t{}, value);
}

// A ball whose face is by feature 4.
std::string BallOfFeature() { return SolidWorksStream(BallWith("FACE_ID_2001", "0 0 11", "82 2 11 81 4")); }

TEST_F(SolidWorksTest, Features) {
  const std::string words =
      "<a><Feature id='1' Name='Remarks' Type='Comments'/><Sketch id='2' Name='Outline'><Dimension Name='D1'>2X"
      "&lt;MOD-DIAM&gt;3.2</Dimension><Dimension Name='D2'>30\xC2\xB0</Dimension></Sketch><Sketch id='3' Name='Rest'/>"
      "<Extrusion id='4' Name='Plate' Type='Boss-Extrude'/><Extrusion id='5' Name='Slot' DissectableChildren='2'/>"
      "<Feature id='6' Name='Round' Type='Verrundung'/><Feature id='7' Name='Strange' Type='Wrap'/></a>";
  // D1 comes twice and the later value counts: 0.003175 gives 3.175, where the words have it
  // rounded to 3.2. D2 has no value here, so its 30 has to come from the words.
  const std::string stream =
      "start" + FeatureOf(Named("moCommentsFolder_c", "Remarks", 1)) + FeatureOf(Named(uint16_t{5}, "Top", 8)) +
      FeatureOf(Named("moOriginProfileFeature_c", "Origin", 9)) + FeatureOf(Named("moProfileFeature_c", "Outline", 2)) +
      Value("D1", 0.00317) + Value("D1", 0.003175) + FeatureOf(Named(uint16_t{20}, "Rest", 3)) +
      FeatureOf(Named("moICE_c", "Plate", 4, 320), 30) + FeatureOf(Named(uint16_t{40}, "Slot", 5, 458), 21, true) +
      FeatureOf(Named("Fillet_c", "Round", 6)) + FeatureOf(Named("moEmboss_c", "Strange", 7));
  const std::string path = Write("ball.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", BallOfFeature()},
                                                                {"Contents/Config-0-ResolvedFeatures", stream},
                                                                {"swXmlContents/KeyWords", words}}));
  const LoadedModel part = Read(path);
  const auto& trees = part.model->roots.at(0)->part->feature_trees;
  // Remarks are left out. Slot has Outline below it, the id 2 of its DissectableChildren, and
  // Plate has Rest, the sketch right before it. Round is known by its class Fillet_c, whatever
  // language its type is written in. Strange stays in its place with type 0.
  EXPECT_THAT(FeaturesOf(trees), testing::ElementsAre("Top type2", "Origin type0", "Plate type9", " Rest type1",
                                                      "Slot type9 cut suppressed", " Outline type1 D1=3.175 D2=30.000",
                                                      "Round type23", "Strange type0"));
  const kernel::Feature& plate = *trees.at(0)->parameters.at(0)->features.at(2);
  EXPECT_EQ(plate.type_text, "Boss-Extrude");
  ASSERT_EQ(plate.geometry.size(), 1u);
  // The face of the ball names 4, the id of Plate. The reference points to the very body that the
  // part shows, not to a copy.
  EXPECT_EQ(As<ReferenceOnTopology>(plate.geometry[0].get())->brep.get(),
            As<BrepModel>(part.model->roots[0]->part->items.at(0).get())->brep.get());

  options_.read_features = false;
  EXPECT_TRUE(Read(path).model->roots.at(0)->part->feature_trees.empty());
}

// What a list of bodies holds is none of the design, though faces may name it.
TEST_F(SolidWorksTest, FeaturesBesideTheDesignAreLeftOut) {
  // moBodyFtrFolder_c opens the folder and the name with ___EndTag___ closes it. Plate is between
  // them and goes, Round comes after and stays. There are no key words here, so the stream alone
  // has to suffice.
  const std::string stream =
      "start" + FeatureOf(Named("moBodyFtrFolder_c", "Bodies", 1)) + FeatureOf(Named("moICE_c", "Plate", 4)) +
      FeatureOf(Named(uint16_t{5}, "Bodies___EndTag___", 6)) + FeatureOf(Named("Fillet_c", "Round", 7));
  const LoadedModel part = Read(Write("ball.sldprt", SolidWorksFile({{"Contents/Config-0-Partition", BallOfFeature()},
                                                                     {"Contents/Config-0-ResolvedFeatures", stream}})));
  EXPECT_THAT(FeaturesOf(part.model->roots.at(0)->part->feature_trees), testing::ElementsAre("Round type23"));
}

// As in old files: the assembly shows two configurations.
TEST_F(SolidWorksTest, HostsHearOnceOfFeaturesThatCantBeRead) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/><swConfiguration swID='2' swName='Large'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  // Neither configuration has a stream of features, and the assembly needs both, so each could
  // give a message of its own.
  const std::string assembly = Write("two.sldasm", SolidWorksAssembly());
  static int messages;
  for (const bool wants_features : {true, false}) {
    messages = 0;
    options_.read_features = wants_features;
    SetReportSink([](Severity, const char*, const char*) { ++messages; });
    EXPECT_EQ(Read(assembly).status, ReadStatus::Read);
    SetReportSink(nullptr);
    // true compares as 1 and false as 0: one message when features are wanted, none otherwise.
    EXPECT_EQ(messages, wants_features);
  }
}

std::string BallFile(const std::string& radius) {
  return SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksBalls({radius})}});
}

// Parts that no other assembly has: two balls, twice, and one that can't be read.
std::string AssemblyWithPartsWithin() {
  // Behind the ^ stand the assemblies that a file is within, from the inside out: Ball^two_all is
  // in two, which is in all. So its ball is the one of 10 in the stream of two, not that of 50
  // beside it.
  const std::string tree =
      "<a><swFile id='f' swPath='D:\\Ball^two_all.SLDPRT' swDocType='PART'/><swFile id='g' swPath='D:\\Bad^all.SLDPRT' "
      "swDocType='PART'/><swFile id='h' swPath='D:\\two^all.SLDASM' swDocType='ASSEMBLY'/>"
      "<swModel id='all'><swReference swName='two' swReferenceNumber='1' swModelRef='two'/>"
      "<swReference swName='two' swReferenceNumber='2' swModelRef='two' swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0 1 0 1'/>"
      "<swReference swName='Bad' swReferenceNumber='1' swModelRef='bad'/></swModel>"
      "<swModel id='two' swFileRef='h'><swReference swName='Ball' swReferenceNumber='1' swModelRef='ball'/>"
      "<swReference swName='Ball' swReferenceNumber='2' swModelRef='ball' "
      "swTransform='1 0 0 0 0 1 0 0 0 0 1 0 0.1 0 0 1'/></swModel>"
      "<swModel id='ball' swFileRef='f'/><swModel id='bad' swFileRef='g'/>"
      "<swConfiguration swID='0' swName='Default' swModelRef='all'/></a>";
  return SolidWorksFile({{"swXmlContents/COMPINSTANCETREE", tree},
                         {"VirtualComp/two", SolidWorksFile({{"VirtualComp/Ball", BallFile("0.01")}})},
                         {"VirtualComp/Ball", BallFile("0.05")},  // which nobody uses
                         {"VirtualComp/Bad", "no file"}});
}
// Each use of two has a ball at 0 and one at 100, and the second use lies 1000 further along y.
const auto kAllBalls = testing::ElementsAre("0 0 0 r10", "100 0 0 r10", "0 1000 0 r10", "100 1000 0 r10");

TEST_F(SolidWorksTest, FilesWithinAssemblies) {
  const LoadedModel assembly = Read(Write("all.sldasm", AssemblyWithPartsWithin()));
  // Bad has a stream that is no part. It counts as missing, but the others come all the same.
  EXPECT_EQ(assembly.status, ReadStatus::MissingComponents);
  EXPECT_THAT(Seen(assembly), kAllBalls);
  const ProductOccurrence& root = *assembly.model->roots.at(0);
  EXPECT_THAT(NamesBelow(root), testing::ElementsAre("all", " two-1", "  Ball-1", "  Ball-2", " two-2", "  Ball-1",
                                                     "  Ball-2", " Bad-1"));
  EXPECT_EQ(Child(root, 0).information()->original_file, "D:\\two^all.SLDASM");
  EXPECT_EQ(Child(root, 2).MissingFile(), "D:\\Bad^all.SLDPRT");
}

// Another assembly may have a part of the same name.
TEST_F(SolidWorksTest, FilesWithinAssembliesFurtherDown) {
  const std::string tree =
      "<a><swFile id='f' swPath='D:\\Ball^one.SLDPRT' swDocType='PART'/><swFile id='g' swPath='D:\\one.SLDASM' "
      "swDocType='ASSEMBLY'/><swModel id='all'><swReference swModelRef='one'/></swModel>"
      "<swModel id='one' swFileRef='g'><swReference swModelRef='ball'/></swModel><swModel id='ball' swFileRef='f'/>"
      "<swConfiguration swModelRef='all'/></a>";
  // Ball^one belongs to one.sldasm, which doesn't exist yet. The ball of 50 in all.sldasm has the
  // right name but the wrong owner, so the component has to be missing rather than wrong.
  const std::string path = Write(
      "all.sldasm", SolidWorksFile({{"swXmlContents/COMPINSTANCETREE", tree}, {"VirtualComp/Ball", BallFile("0.05")}}));
  EXPECT_EQ(Read(path).status, ReadStatus::MissingComponents);
  Write("one.sldasm", SolidWorksFile({{"VirtualComp/Ball", BallFile("0.01")}}));
  EXPECT_THAT(Seen(Read(path)), testing::ElementsAre("0 0 0 r10"));
}

// Until something changes it, their body stands among their features.
TEST_F(SolidWorksTest, PartsOfOtherSystemsWithinAssemblies) {
  // The two bytes \xC3\xBC are one letter in UTF-8. The full name, with its ending, stands both in
  // the path and in the name of the stream.
  const std::string name = "T\xC3\xBCr^1.step.SLDPRT";
  const std::string tree = "<a><swFile id='f' swPath='C:\\IC~~\\" + name +
                           "' swDocType='PART'/><swModel id='all'><swReference swModelRef='ball'/></swModel>"
                           "<swModel id='ball' swFileRef='f'/><swConfiguration swModelRef='all'/></a>";
  // A partition that holds no body. So the ball can come just from the stream of features, behind
  // moMBimport_c.
  const std::string no_body =
      "T51 : TRANSMIT FILE created by modeller version 130000017 SCH_1300000_130060 "
      "19 1 1 0 0 0 0 0 V1 0 ";
  const std::string part =
      SolidWorksFile({{"Contents/Config-0-Partition", SolidWorksStream(no_body)},
                      {"Contents/Config-0-ResolvedFeatures", "moMBimport_c" + SolidWorksBalls({"0.01"})}});
  const LoadedModel assembly = Read(
      Write("all.sldasm", SolidWorksFile({{"swXmlContents/COMPINSTANCETREE", tree}, {"ImportedComp/" + name, part}})));
  EXPECT_EQ(assembly.status, ReadStatus::Read);
  EXPECT_THAT(Seen(assembly), testing::ElementsAre("0 0 0 r10"));
}

// One by one, as hosts look at them. They share what they show.
TEST_F(SolidWorksTest, FilesWithinAssembliesComeAndGo) {
  const std::string path = Write("all.sldasm", AssemblyWithPartsWithin());
  // This brings the structure alone, so there is nothing to see until content is asked for.
  const LoadedModel loaded = LoadTree(Source::File(path), options_);
  EXPECT_THAT(Seen(loaded), testing::IsEmpty());
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  // Two balls in each of the two uses of two, which are the first children of the root. The third
  // is Bad and isn't asked for.
  std::vector<ProductOccurrence*> balls;
  for (const int assembly : {0, 1})
    for (const int ball : {0, 1}) balls.push_back(&Child(Child(root, assembly), ball));
  // Twice, as content that was dropped has to come back in full.
  for (int i = 0; i < 2; ++i) {
    for (ProductOccurrence* const ball : balls)
      EXPECT_EQ(LoadContent(Source::File(path), options_, *loaded.model, {{ball}}), ReadStatus::Read);
    EXPECT_THAT(Seen(loaded), kAllBalls);
    // Four components show one and the same part, which goes once none of them has it.
    EXPECT_EQ(loaded.model->Parts().size(), 1u);
    DropContent(*loaded.model, balls);
    EXPECT_EQ(loaded.model->Parts().size(), 0u);
  }
}

// Files have streams that belong to no configuration, and configurations without any.
TEST_F(SolidWorksTest, OnlyStoredConfigurationsCount) {
  // Stream 0 has no configuration in the description, and Small, number 3, has no stream. That
  // leaves Large, so the status is Read and not SeveralModels.
  const std::string description =
      "<a><swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/>"
      "<swConfiguration swID='3' swName='Small'/></a>";
  const std::string part =
      Write("ball.sldprt", SolidWorksFile({{"swXmlContents/Features", description},
                                           {"Contents/Config-0-Partition", "nothing"},
                                           {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  for (const bool all : {false, true}) {
    options_.all_entries = all;
    const LoadedModel loaded = Read(part);
    EXPECT_EQ(loaded.status, ReadStatus::Read);
    EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r20"));
  }
  options_ = {};
  options_.entries = {"Small"};
  EXPECT_EQ(Read(part).status, ReadStatus::NoSuchEntry);
  options_.entries.clear();
  // The assembly wants Small for its first ball. As that isn't stored, Large takes its place,
  // hence r20 at both.
  EXPECT_THAT(Seen(Read(Write("two.sldasm", SolidWorksAssembly()))), testing::ElementsAre("0 0 0 r20", "100 0 0 r20"))
      << "better than nothing";

  // Now Small has a stream, but a damaged one. Asking for all configurations still has to bring
  // the good one.
  Write("ball.sldprt", SolidWorksFile({{"swXmlContents/Features", description},
                                       {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})},
                                       {"Contents/Config-3-Partition", "damaged"}}));
  options_.all_entries = true;
  EXPECT_THAT(Seen(Read(part)), testing::ElementsAre("0 0 0 r20"));
}

// Hosts take parts out of their model, and ask for them again.
TEST_F(SolidWorksTest, PartsComeAndGo) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/>"
                         "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  const std::string path = Write("two.sldasm", SolidWorksAssembly());
  const LoadedModel loaded = Read(path);
  ProductOccurrence* const large = loaded.model->roots[0]->children()[1].get();
  // Weak, so that this doesn't keep the content alive: being null below, it shows that unloading
  // freed it.
  const Weak<ProductOccurrence> content = large->external_data();
  EXPECT_EQ(test::api.KVNAsmProductOccurrenceUnload(HandleOf(large)), KVN_SUCCESS);
  EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r10"));
  EXPECT_EQ(content.get(), nullptr);
  EXPECT_EQ(large->name(), "Ball-2");
  EXPECT_EQ(LoadContent(Source::File(path), options_, *loaded.model, {{large}}), ReadStatus::Read);
  EXPECT_THAT(Seen(loaded), testing::ElementsAre("0 0 0 r10", "100 0 0 r20"));

  // A configuration that nobody had asked for.
  const std::string part = folder_ + "ball.sldprt";
  const LoadedModel open = Read(part);
  // Opening brought Large, the most recent one. Small is the first child and was empty until now.
  // It comes beside the other.
  EXPECT_EQ(LoadContent(Source::File(part), options_, *open.model, {{open.model->roots[0]->children()[0].get()}}),
            ReadStatus::Read);
  EXPECT_THAT(Seen(open), testing::ElementsAre("0 0 0 r10", "0 0 0 r20"));
}

TEST_F(SolidWorksTest, DescriptionsInXmlBringAllOfAnAssembly) {
  Write("ball.sldprt",
        SolidWorksFile({{"swXmlContents/Features",
                         "<a><swConfiguration swID='0' swName='Small'/>"
                         "<swConfiguration swID='2' swName='Large' swMostRecentConfiguration='YES'/></a>"},
                        {"Contents/Config-0-Partition", SolidWorksBalls({"0.01"})},
                        {"Contents/Config-2-Partition", SolidWorksBalls({"0.02"})}}));
  // The first field is the size of the struct. sizeof may name the variable in its own
  // initializer, as it doesn't evaluate it.
  const KVNAsmModelFileExportToXMLData all{sizeof all, 1, 1, 1, 1};
  for (const std::string& file : {Write("two.sldasm", SolidWorksAssembly()), folder_ + "ball.sldprt"}) {
    const LoadedModel loaded = Read(file);
    const std::string xml = folder_ + "model.xml";
    EXPECT_EQ(test::api.KVNAsmModelFileExportToXMLFile(HandleOf(loaded.model.get()), &all, xml.c_str(), 0, 0, 0),
              KVN_SUCCESS);
    // Compared with what the same file showed when read directly, so the way through the
    // description may lose neither places nor configurations.
    EXPECT_EQ(Seen(LoadDescribedAssembly(Source::File(xml), options_)), Seen(loaded)) << file;
  }
}

}  // namespace
}  // namespace kvn::kernel
