/*
 * Most of these tests build a Creo file out of nested CreoField values, load it and compare the
 * model, its tree of products and its status with what was put in. CreoData turns the fields into
 * tagged bytes, CreoFile joins such bytes as named sections, and Assembly and Member supply what
 * an assembly needs before it can be loaded. Three tests go one layer deeper and give tagged bytes
 * to creo::Data directly. Tests on the fixture write the components before they read the assembly
 * that names them, as these are looked up during the reading.
 */
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <numbers>

#include "base/report.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/properties.h"
#include "kernel/formats/creo_files.h"
#include "kernel/markup/view.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using testing::SizeIs;
using std::string_literals::operator""s;

// Half a cylinder, and a sheet whose edges are known in its parameters only.
TEST(CreoTest, SurfacesAndEdgesMakeBodies) {
  const Ref<ModelFile> model = Load(Source::File(kModels + "half.neu"), Everything()).model;
  ASSERT_TRUE(model);
  // The unit is kept beside the geometry, which stays in inches: the volume below is that of half
  // a cylinder of radius 1 and height 2, so pi * 1 * 2 / 2 = pi, without a factor of 25.4.
  EXPECT_EQ(model->unit, 25.4);
  const auto& items = model->roots.at(0)->part->items;
  ASSERT_THAT(items, SizeIs(2));
  const auto *solid = As<BrepModel>(items[0].get()), *sheet = As<BrepModel>(items[1].get());
  ASSERT_TRUE(solid && solid->solid && sheet && !sheet->solid);
  GProp_GProps volume, area;
  BRepGProp::VolumeProperties(ShapeOf(*solid->brep), volume);
  BRepGProp::SurfaceProperties(ShapeOf(*sheet->brep), area);
  EXPECT_NEAR(volume.Mass(), std::numbers::pi, 1e-6);
  EXPECT_NEAR(area.Mass(), 6, 1e-6);
}

// The round side of the half cylinder, as the ball of a round leaves it.
TEST(CreoTest, RoundsFollowTheirCurves) {
  std::string file = *ReadFile(kModels + "half.neu");
  // Gives a spline through two points in the text form of these files. The number at the start of
  // each line is its depth, so the spline must stand at 4 to belong to the surface at 3. Six
  // values are two triples, one for each of the parameters 0 and 1.
  const auto spline = [](const std::string& name, const std::string& points, const std::string& slopes) {
    return "4 " + name + "(spline) ->\n5 params [2]\n6 params 0,1\n5 i_pnts [6]\n6 i_pnts " + points +
           "\n5 tangts [6]\n6 tangts " + slopes + "\n";
  };
  // Everything from the type of this surface up to the quilts is replaced, so it has to be the
  // last surface before them. The new one keeps the old shape: the points run from (1,0,0) to
  // (1,0,2) and the centres from (0,0,0) to (0,0,2), which is a radius of 1 over an angle of pi. A
  // slope of (0,0,2) fits a height of 2 within a parameter range of 1.
  const size_t side = file.find("3 surface_type 36"), end = file.find("1 quilts");
  file.replace(side, end - side,
               "3 uv_max [2]\n4 uv_max 3.1415926535897931,1\n3 surface_type 41\n3 surface(fillet_srf) ->\n" +
                   spline("pnt_spline", "1,0,0,1,0,2", "0,0,2,0,0,2") +
                   spline("ctr_spline", "0,0,0,0,0,2", "0,0,2,0,0,2") + spline("tan_spline", "0,0,1,0,0,1", "6*0"));
  const Ref<ModelFile> model = Load(Source::Memory("round.neu", file), Everything()).model;
  ASSERT_TRUE(model);
  GProp_GProps volume;
  BRepGProp::VolumeProperties(ShapeOf(*As<BrepModel>(&FirstItem(*model->roots.at(0)))->brep), volume);
  // The same volume as with the cylinder in the file, as radius and height didn't change, but with
  // a wider tolerance than the 1e-6 there.
  EXPECT_NEAR(volume.Mass(), std::numbers::pi, 1e-4);
}

TEST(CreoTest, AssembliesPlaceOtherFiles) {
  const LoadedModel loaded = Load(Source::File(kModels + "pair.neu"), Everything());
  ASSERT_EQ(loaded.status, ReadStatus::Read) << "a component is missing";
  EXPECT_TRUE(loaded.model->unit_from_cad);
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  // NamesBelow puts a space before a name for each level, so both halves are children of the root
  // and not of each other.
  EXPECT_THAT(NamesBelow(root), ElementsAre("pair", " HALF", " HALF"));
  // Elements 12 to 14 of the matrix hold the translation. The expected -50.8 is minus two inches
  // of 25.4 millimetres.
  const Matrix4x4 place = Child(root, 1).location->ToMatrix();
  EXPECT_EQ((Vec3{place.m[12], place.m[13], place.m[14]}), (Vec3{0, -50.8, 0})) << "inches as millimetres";
}

using CreoFilesTest = MadeFilesTest;

// Both structures must answer to the same names, though the second one has to take them, and the
// length of its list, from the first.
TEST(CreoTest, WhatRepeatsIsNotWritten) {
  // Two structures, of which the second says neither names nor how long its list is. It ends with a number that is told
  // by its first bytes.
  Allowance allowance(0);
  // The suffix s keeps the zero bytes. As a plain literal the data would end after its first byte.
  const creo::Data data(
      "\xe0\0list\0\xf8\2\xf7\1\xfb\xe3\xe0\1id\0\5\xe0\2at\0\xf8\3\x18\xe4\x0f"
      "\xf1\xf7\1\xe3\x81\2\x2a\xd0\0\x29\xeb\x33\x4b\0\0\0\0\0\0\xf2"s,
      allowance);
  // A list holds fields that bear its own name, so the name is asked for twice: once for the list
  // and once for its elements.
  const std::vector<creo::Field> all = data["list"].All("list");
  ASSERT_THAT(all, SizeIs(2));
  // The two ends come from separate calls, so this relies on Numbers giving a view of stored
  // numbers and not a new list each time.
  EXPECT_THAT(std::vector(all[0].Numbers("at", 3).begin(), all[0].Numbers("at", 3).end()), ElementsAre(0, 0, 1));
  EXPECT_EQ(all[1].Whole("id"), 258);
  EXPECT_THAT(std::vector(all[1].Numbers("at", 3).begin(), all[1].Numbers("at", 3).end()),
              ElementsAre(0.25, testing::DoubleNear(0.85, 1e-15), 0.0625));
  // Looking up a field that isn't there is allowed and gives one that counts as false. Only asking
  // it for a number throws.
  EXPECT_FALSE(all[1]["other"]);
  EXPECT_THROW(all[1].Number("other"), Unreadable);
}

// A factor of 1 / 0.45359237 makes the unit of mass a kilogram, told in pounds. With millimetres,
// 7.85e-6 kilograms in a cubic millimetre are 7850 in a cubic metre. A stored density of 1 is what
// stands there when nobody chose one, so it must come back as -1, for unknown, and not as a
// thousand million.
TEST(CreoTest, DensitiesThatNobodySet) {
  const CreoField kilograms("unit_arr", {{"factor", 1 / 0.45359237}, {"unit_type", 1}});
  for (const auto& [stored, density] : {std::pair(7.85e-6, 7850), {1., -1}}) {
    const CreoField masses("mass_prop_ptr", {{"init_dens", 1}, {"density", stored}});
    Allowance allowance(1000);
    const std::string bytes = CreoData({"Sld_BasicText", {{"unit_arr", {kilograms}}, masses}});
    EXPECT_NEAR(creo::ReadMaterial(creo::Data(bytes, allowance)["Sld_BasicText"], 1).density, density, 1e-6);
  }
}

// Four bytes tell 16,000 numbers.
TEST(CreoTest, DataTakesNoMoreThanIsAllowed) {
  // The head holds a zero byte as its fourth, so here too the suffix s is needed, or the string
  // would stop before the length of the list.
  std::string lists = "\xe0\2a\0\xf8\xbf\xff"s;
  for (int i = 0; i < 1000; ++i) lists += "\x18\xe7\xbf\xfe";
  // The allowance equals the size of the input, 7 + 1000 * 4 = 4007 bytes, while the lists would
  // unfold to some 16 million numbers. The reader has to count what it makes of the bytes, not the
  // bytes that it reads.
  Allowance allowance(lists.size());
  EXPECT_THROW(creo::Data(lists, allowance), Unreadable);
}

// Gives the bytes of an assembly in inches. What is in "more" goes into the summary ahead of the
// members, and "sections" follow as sections of their own in the order given. The summary's name
// ends in "*", so each test that uses this reads a packed section too.
std::string Assembly(const std::vector<CreoField>& members, const std::vector<CreoField>& more = {},
                     const Streams& sections = {}, const char* kind = "ASSEMBLY") {
  const CreoField summary("neut_assem", {{"assem_top", more}, {"members", members}});
  Streams all{CreoUnit(1), {"NeuAsmSld*", CreoData({"Sld_NeutAssem", {summary}})}};
  all.insert(all.end(), sections.begin(), sections.end());
  return CreoFile(kind, all);
}

// A member turned by a quarter about z and then moved by x: its first axis is (0,1,0), so (1,0,0)
// lands on (x,1,0). Type 1 is an assembly and 2 a part, which decides between the endings .asm and
// .prt when its file is looked for.
CreoField Member(int id, const char* name, double x, int type = 2) {
  return {"members",
          {{"id", id},
           {"type", type},
           {"name", name},
           CreoField::Numbers("e1", {0, 1, 0}),
           CreoField::Numbers("e2", {-1, 0, 0}),
           CreoField::Numbers("e3", {0, 0, 1}),
           CreoField::Numbers("origin", {x, 0, 0})}};
}

// Numbers at the end of names must be compared as numbers, since as text "9" comes after "10". The
// file without a number is written last, so the time of writing would pick the wrong one as well.
// Names of members are in capitals and those of files aren't.
TEST_F(CreoFilesTest, TheNewestFilesOfComponents) {
  Write("inner.asm.9", Assembly({}));
  const std::string newest = Write("inner.asm.10", Assembly({Member(1, "BOLT", 2)}));
  EXPECT_EQ(FindFormat(Source::File(newest))->code, format::ProE);
  Write("inner.asm", Assembly({}));
  const LoadedModel loaded = Read(Write("outer.asm.2", Assembly({Member(1, "INNER", 3, 1), Member(2, "GONE", 0)})));
  EXPECT_EQ(loaded.status, ReadStatus::MissingComponents);
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  // GONE keeps its place in the tree though its file is missing. BOLT isn't listed, as it belongs
  // to the external data of INNER.
  EXPECT_THAT(NamesBelow(root), ElementsAre("outer", " INNER", " GONE"));
  EXPECT_EQ(loaded.model->unit, 25.4);
  const ProductOccurrence& inner = Child(root, 0);
  // The turn takes (1,0,0) to (0,1,0) and the origin adds 3 to x, which gives (3,1,0) in the
  // inches of the model.
  EXPECT_EQ(inner.location->ToMatrix().TransformPoint({1, 0, 0}), (Vec3{3, 1, 0}));
  EXPECT_EQ(inner.information()->Specific<ProEInformation>()->member, 1u);
  ASSERT_TRUE(inner.external_data());
  EXPECT_EQ(inner.external_data()->information()->file, newest);
  // The missing file is named after the member's type: 2, the default of Member, is a part.
  EXPECT_EQ(Child(root, 1).MissingFile(), "GONE.prt");
}

// In UTF-8 this name begins with the byte E6, which lies in the high range that marks of tagged
// data use as well. It must still be read as text, both to show the name and to find the file.
TEST_F(CreoFilesTest, NamesThatBeginLikeMarks) {
  Write("書房.prt.1", CreoPart());
  const LoadedModel loaded = Read(Write("all.asm.1", Assembly({Member(1, "書房", 0)})));
  EXPECT_EQ(loaded.status, ReadStatus::Read);
  EXPECT_EQ(Child(*loaded.model->roots.at(0), 0).name(), "書房");
}

TEST_F(CreoFilesTest, SuppressedHiddenAndPainted) {
  // Without this, what the layer hides might not be read, and A couldn't be examined below. It has
  // to be set before Read.
  options_.read_hidden = true;
  const CreoField layer("layers", {CreoField::Numbers("ids", {1}), CreoField::Numbers("types", {3}), {"operation", 3}});
  const CreoField red("color_tab", {CreoField::Numbers("color_rgb", {1, 0, 0}), {"transmission", 0.5}});
  const CreoField blue("color_tab", {CreoField::Numbers("color_rgb", {0, 0, 1}), {"transmission", 0.}});
  // The colour is an index into color_tab, and -1 ends the list. An element of -1 stands for the
  // whole assembly: painted(-1, 1) makes everything blue, then painted(2, 0) makes member 2 red.
  const auto painted = [](int element, double color) {
    return CreoField("element_colors", {{"element_id", element}, CreoField::Numbers("color_inds", {color, -1})});
  };
  const CreoField note("attributes", {{"name", "Made by"}, {"value", {{"value(s_val)", "me"}}}, {"ref_id", -1}});
  const auto component = [](int id, const char* name) {
    // The three axes have a length of 2, which must not scale the component. With the origin at 5,
    // (1,0,0) goes to (6,0,0) and not to (7,0,0).
    const CreoField place("place_rec_ptr", {CreoField::Numbers("local_sys", {2, 0, 0, 0, 2, 0, 0, 0, 2, 5, 0, 0})}),
        model("dat_ptr(comp_data)", {{"model_ptr", {{"object_type", 2}, {"name", name}}}});
    return CreoField("feat_defs_1000", {{"id", id}, place, model});
  };
  // The layer -5 is how a suppressed feature is told. This is feature 3, the component C, which
  // the summary doesn't list at all, so it's known from FeatDefsCmp only.
  const CreoField feature("layer_list", {{"feat_id", 3}, {"layer_id", -5}});
  const LoadedModel loaded = Read(
      Write("all.asm.1",
            Assembly({Member(1, "A", 0), Member(2, "B", 0)},
                     {{"colors", {{"color_tab", {red, blue}}, {"element_colors", {painted(-1, 1), painted(2, 0)}}}},
                      {"layers", {layer}},
                      {"attributes", {note}}},
                     {{"AllFeatur", CreoData({"Sld_Features", {{"layer_list", {feature}}}})},
                      {"FeatDefsCmp",
                       CreoData({"Sld_FeatDefsCmp", {{"feat_defs_1000", {component(2, "B"), component(3, "C")}}}})}})));
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  EXPECT_THAT(NamesBelow(root), ElementsAre("all", " A", " B", " C"));
  EXPECT_EQ(TextOf(root.attributes().at(0)->title), "Made by");
  EXPECT_FALSE(Child(root, 0).graphics()->behaviour & GraphicsBehaviourShow);
  // A has no paint of its own and takes the blue of the whole assembly, while the red of member 2
  // goes before it on B.
  EXPECT_EQ(ColorOf(Child(root, 0)), (Color{0, 0, 1}));
  EXPECT_EQ(ColorOf(Child(root, 1)), (Color{1, 0, 0}));
  EXPECT_TRUE(Child(root, 2).flags & ProductSuppressed);
  // By the summary alone B would take (1,0,0) to (0,1,0), as Member turns it. The place in
  // FeatDefsCmp has to win.
  for (const size_t i : {1, 2})  // for the second, the summary tells where an exploded view has it
    EXPECT_EQ(Child(root, i).location->ToMatrix().TransformPoint({1, 0, 0}), (Vec3{6, 0, 0})) << i;
}

// An assembly paints what lies within its components too. Faces there have numbers of their own.
TEST_F(CreoFilesTest, PaintedFromAbove) {
  const auto color = [](double red) {
    return CreoField("color_tab", {CreoField::Numbers("color_rgb", {red, 0, 0}), {"transmission", 0.}});
  };
  // The path lists the ids of members from the top down and ends with -1: {2, 5, -1} is member 5
  // within member 2.
  const auto painted = [](int element, const std::vector<double>& path, double index) {
    return CreoField("element_colors", {{"element_id", element},
                                        CreoField::Numbers("memb_id_tab", path),
                                        CreoField::Numbers("color_inds", {index, -1})});
  };
  Write("bolt.prt.1", CreoPart());
  Write("inner.asm.1", Assembly({Member(5, "BOLT", 0)}));
  // The first entry paints member 1 as a whole, the second the bolt within member 2. The third is
  // about element 2 inside member 1, and must not be mistaken for member 2 of the top assembly,
  // which stays without paint.
  const CreoField colors(
      "colors", {{"color_tab", {color(0.5), color(1)}},
                 {"element_colors", {painted(-1, {1, -1}, 0), painted(-1, {2, 5, -1}, 1), painted(2, {1, -1}, 1)}}});
  const LoadedModel loaded =
      Read(Write("outer.asm.1", Assembly({Member(1, "INNER", 0, 1), Member(2, "INNER", 1, 1)}, {colors})));
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  EXPECT_EQ(ColorOf(Child(root, 0)), (Color{0.5, 0, 0}));
  EXPECT_FALSE(Child(root, 1).graphics());
  const auto bolt = [&](size_t number) -> const ProductOccurrence& {
    return *Child(root, number).Components().front();
  };
  // Both INNER show the same file, so colours must belong to a place in the tree. If they were put
  // on the shared product, the first bolt would turn red as well.
  EXPECT_FALSE(bolt(0).graphics());
  EXPECT_EQ(ColorOf(bolt(1)), (Color{1, 0, 0}));
}

// The zoom of views counts where the model was as large then as it is now. Others come from a template.
TEST_F(CreoFilesTest, NotesAndViewsOfAssemblies) {
  const auto list = [](const char* name, std::vector<double> numbers) { return CreoField::Numbers(name, numbers); };
  // The scale stands in "offset" and in the axes of local_sys. The size is that of the model when
  // the view was saved, to be compared with the 10 of disp_outline, its size now. The window goes
  // from 100 to 900 and from 100 to 700, so its middle is (500,400), the same as the origin of
  // local_sys.
  const auto view = [&](const char* name, double scale, double size, double window = 100) {
    const double s = scale;
    return CreoData({"View",
                     {{"name", name},
                      {"first_instr_ptr", {{"type", 301}, {"offset", scale}}},
                      list("orient", {0, 0, 1, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1}),
                      list("local_sys", {0, 0, s, 0, s, 0, 0, 0, 0, s, 0, 0, 500, 400, 0, 1}),
                      list("fit_outline", {window, window, 0, 9 * window, 7 * window, 0}),
                      list("current_model_outline", {0, 0, 0, size, size, size})}});
  };
  const CreoField room("disp_outl_info", {list("disp_outline", {0, 0, 0, 10, 10, 10})});
  const CreoField words("line_array", {{"text_array", {{"text_array", {{"text_value", "weld all"}}}}}});
  const CreoField note("notes", {{"note_text", {{"line_array", {words}}}}});
  const CreoField name("notes", {list("attr_arr", {1 << 24}), {"note_ldr", {{"note_att", {{"type", 14}}}}}});
  // The sink captures nothing and can reach this text only because it is static.
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  // Four views for four cases: "no name" was set by nobody, DETAIL was saved at the present size
  // of 10, RIGHT at a size of 300, and DEFAULT has an empty window and outline. Only DETAIL and
  // RIGHT are kept.
  const LoadedModel loaded =
      Read(Write("all.asm.1", Assembly({}, {},
                                       {{"BasicData", CreoData({"Sld_BasicData", {room}})},
                                        {"Notes", CreoData({"Sld_Notes", {{"notes", {note, name}}}})},
                                        {"ModelView#0", view("no name", 10, 10)},
                                        {"ModelView#1", view("DETAIL", 50, 10)},
                                        {"ModelView#10", view("RIGHT", 50, 300)},
                                        {"ModelView#1073741824", view("DEFAULT", 1, 0, 0)}})));
  // The sink is shared by the whole program, so it's taken away before any later check can end the
  // test early.
  SetReportSink(nullptr);
  EXPECT_THAT(said, testing::Not(testing::HasSubstr("Notes"))) << "the name of a component isn't missed";
  const auto& views = loaded.model->roots.at(0)->views;
  ASSERT_THAT(views, SizeIs(2)) << "without the last one, and one that nobody has set";
  EXPECT_EQ(views[0]->annotations, loaded.model->roots.at(0)->annotations);
  EXPECT_THAT(views[0]->annotations, SizeIs(1));
  const Camera& detail = *views[0]->scene_display_parameters->camera;
  EXPECT_EQ(views[0]->name(), "DETAIL");
  EXPECT_EQ(detail.up, (Vec3{0, 0, 1}));
  EXPECT_EQ(Normalized(detail.location - detail.look_at), (Vec3{1, 0, 0}));
  // The middle of the window falls on y = 0 and z = 0. A view doesn't tell its depth, so x is the
  // middle of the model, half of 10.
  EXPECT_EQ(detail.look_at, (Vec3{5, 0, 0}));
  EXPECT_NEAR(detail.x_fov, 10, 1e-9) << "half of 1000 points, 50 for each millimetre";
  EXPECT_EQ(detail.y_fov, detail.x_fov) << "whole in every window";
  const Camera& whole = *views[1]->scene_display_parameters->camera;
  // The model was 300 wide when RIGHT was saved and is 10 now, so its zoom and offset are dropped.
  // The camera looks at the middle of the model and must show at least half its width, 5, to each
  // side.
  EXPECT_EQ(whole.look_at, (Vec3{5, 5, 5}));
  EXPECT_GE(whole.x_fov, 5);
}

// The generic CART is there as well and has no components, so the single component found at the
// end shows that small.xas was read in its place.
TEST_F(CreoFilesTest, MembersOfFamiliesInFilesOfTheirOwn) {
  Write("bolt.prt.1", CreoPart());
  Write("cart.asm.1", Assembly({}));
  Write("small.xas", Assembly({Member(1, "BOLT", 0)}, {}, {}, "INST_ASSEMBLY"));
  CreoField small = Member(1, "SMALL", 0, 1);
  small.fields.push_back({"family_name", "CART"});
  const LoadedModel loaded = Read(Write("all.asm.1", Assembly({small})));
  EXPECT_EQ(loaded.status, ReadStatus::Read);
  const ProductOccurrence& shown = Child(*loaded.model->roots.at(0), 0);
  EXPECT_EQ(shown.information()->original_file, "SMALL.xas");
  EXPECT_EQ(shown.Components().size(), 1u);
}

// What only the features tell can't be shown, but hosts hear of it once.
TEST_F(CreoFilesTest, MembersOfFamiliesAndCutsOfAssemblies) {
  static std::string said;
  // The text is static and would keep what an earlier run of this test in the same process has
  // left.
  said.clear();
  const auto member = [](int id, const char* name, const char* family) {
    CreoField made = Member(id, name, 0);
    made.fields.push_back({"family_name", family});
    return made;
  };
  const auto feature = [](int id, int type) {
    return CreoField("next_feat_ptr", {{"id", id}, {"feat_type_ptr", {{"type", type}}}});
  };
  const CreoField suppressed("layer_list", {{"layer_list", {{"feat_id", 8}, {"layer_id", -5}}}});
  // Member 4 is called BOLT in the summary, and only this feature tells that it's really M6 of the
  // family BOLT.
  const CreoField loaded_as("feat_defs_1000",
                            {{"id", 4}, {"dat_ptr(comp_data)", {{"model_ptr", {{"name", "M6<BOLT>"}}}}}});
  Write("bolt.prt.1", CreoPart());
  SetReportSink([](Severity, const char*, const char* text) { said += std::string(text) + "\n"; });
  const LoadedModel loaded = Read(Write(
      "cut.asm.1",
      Assembly(
          {member(1, "M4", "BOLT"), member(2, "M5", "BOLT"), member(3, "BOLT", "BOLT"), member(4, "BOLT", "BOLT")}, {},
          {{"AllFeatur", CreoData({"Sld_Features",
                                   {feature(1, 1000), feature(7, 916), feature(8, 911), feature(9, 923), suppressed}})},
           {"FeatDefsCmp", CreoData({"Sld_FeatDefsCmp", {{"feat_defs_1000", {loaded_as}}}})}})));
  SetReportSink(nullptr);
  EXPECT_EQ(loaded.status, ReadStatus::Read);
  EXPECT_EQ(Child(*loaded.model->roots.at(0), 0).information()->original_file, "BOLT.prt");
  // M4, M5 and M6 are counted. Member 3 bears the name of its family, so it is the generic part
  // itself and shows what it should.
  EXPECT_THAT(said, testing::HasSubstr("Members of families that show their generic part: 3\n"));
  EXPECT_EQ(Child(*loaded.model->roots.at(0), 3).name(), "M6");
  // Of the four features one is counted. Feature 8 lies in the layer -5, so it is suppressed and
  // has no effect that could be missed.
  EXPECT_THAT(said, testing::HasSubstr("which are left out: 1\n"));
}

TEST(CreoTest, FilesThatAreTextAreTooOld) {
  const std::string head =
      "#UGC:2 PART 913 380 0 1 1 15 1700 9626 \\\n#-END_OF_UGC_HEADER\n#Pro/ENGINEER  TM  Version 18\n";
  // One file is text from its first section on, the other has a table of contents that leads to a
  // section of text. Both must be told apart from damaged files.
  for (const std::string text : {"@Solid 28 0\n0 28 ->\n",
                                 "@Toc 28 0\n0 28 ->\n@entry 29 10\n1 29 [1]\n2 29 BasicData 1 2 0 1068 1 -1###\n"
                                 "#BasicData\n@Sld_BasicData 1 0\n0 1 ->\n"})
    EXPECT_EQ(Load(Source::Memory("old.prt", head + text), Everything()).status, ReadStatus::TooOld) << text;
}

TEST(CreoTest, EncryptedPartsShowWhatIsDrawn) {
  const auto part = [](const Streams& drawn) {
    const CreoField length("unit_arr", {{"factor", 1.0}, {"unit_type", 0}});
    const CreoField mass("unit_arr", {{"factor", 1.0}, {"unit_type", 1}});
    const CreoField masses("mass_prop_ptr", {{"density", 0.25}, {"init_dens", 1}});
    const CreoField texts("Sld_BasicText", {masses, {"mat_name_ptr", "STEEL"}, {"unit_arr", {length, mass}}});
    Streams sections{{"BasicText", CreoData(texts)}, {"VisibGeom", "secret"}};
    sections.insert(sections.end(), drawn.begin(), drawn.end());
    std::string file = CreoFile("PART", sections);
    // Changes the 9 in the entry of VisibGeom to b, which marks the section as encrypted. This
    // needs the name to occur in the table of contents first. If the pattern weren't found, npos +
    // 1 would be 0 and the first byte of the file would be overwritten.
    file[file.find(" 9 -1", file.find("VisibGeom")) + 1] = 'b';
    return Load(Source::Memory("bolt.prt.3", file), Everything());
  };
  // With the geometry encrypted and nothing drawn there is nothing to show. Where GeomDepen tells
  // that the part has neither surfaces nor quilts, as below, nothing is lost and the same file
  // counts as read.
  EXPECT_EQ(part({}).status, ReadStatus::NoReader);
  const CreoField geometry("Sld_GeomDepend", {{"frst_geom_ptr", 0}, {"first_quilt_ptr", 0}});
  EXPECT_EQ(part({{"GeomDepen", CreoData(geometry)}}).status, ReadStatus::Read) << "it has none";

  // One strip of four points, each with its normal before its position. The positions are the
  // corners of a rectangle of 2 by 3 at z = 5, which is the box expected at the end.
  const CreoField strip("value(prim_tristripsetwithatt)",
                        {CreoField::Numbers("p_accum_set_size", {4}),
                         CreoField::ShortNumbers("mv_p_NxNyNzxyz", {0, 0, 1, 0, 0, 5, 0, 0, 1, 2, 0, 5,  //
                                                                    0, 0, 1, 0, 3, 5, 0, 0, 1, 2, 3, 5})});
  const CreoField segment("segref_array",
                          {{"pgl_segref",
                            {{"p_seg_persistref", {{"ref_id", 0}}},
                             {"primdata_container", {{"pgl_primdata", {{"next_primitive", {strip}}}}}}}}});
  const CreoField level("pgl_primdata_groups_arr", {{"pgl_primdata_group", {{"segref_array", {segment}}}}});
  // The colour is found in steps: the drawn segment has ref_id 0, the first entry here has the id
  // 7, and element 7 is painted with the colour 0, red.
  const CreoField segments(
      "segments",
      {{"pp_objrefs", {{"pp_objrefs", {{"pgl_segment_arr", {{"pgl_segment_arr", {{"pgl_segment", {{"id", 7}}}}}}}}}}}});
  const CreoField red("color_tab", {CreoField::Numbers("color_rgb", {1, 0, 0}), {"transmission", 0.}});
  const CreoField painted("element_colors", {{"element_id", 7}, CreoField::Numbers("color_inds", {0, -1})});
  const CreoField colors("colors", {{"color_tab", {red}}, {"element_colors", {painted}}});
  const Ref<ModelFile> model =
      part({{"SolidPrimdata", CreoData({"pgl_primdata_group_table", {{"pgl_primdata_groups_arr", {level}}}})},
            {"SolidPersistTable", CreoData({"pgl_persist_table", {segments}})},
            {"NeuPrtSld", CreoData({"Sld_NeutPart", {{"neut_part", {colors}}}})}})
          .model;
  ASSERT_TRUE(model);
  const auto* const material = Tables().physical_materials.At(model->roots.at(0)->part->graphics()->physical_material);
  ASSERT_TRUE(material);
  EXPECT_EQ(material->values.name, "STEEL");
  // Factors of 1.0 mean inches and pounds: 0.25 * 0.45359237 / 0.0254³ is about 6919.976 kilograms
  // in a cubic metre.
  EXPECT_NEAR(material->values.density, 6919.976, 0.01) << "a quarter of a pound in a cubic inch";
  const auto* const mesh = As<PolyBrepModel>(&FirstItem(*model->roots.at(0)));
  ASSERT_TRUE(mesh);
  const auto& drawn = *As<Tessellation3D>(FirstItem(*model->roots.at(0)).tessellation());
  ASSERT_THAT(drawn.faces.at(0).styles, SizeIs(1));
  EXPECT_EQ(ColorOf(*Tables().StyleAt(drawn.faces[0].styles[0])), (Color{1, 0, 0}));
  const Box box = model->roots.at(0)->part->BoundingBox();
  EXPECT_EQ(box.min, (Vec3{0, 0, 5}));
  EXPECT_EQ(box.max, (Vec3{2, 3, 5}));
}

}  // namespace
}  // namespace kvn::kernel
