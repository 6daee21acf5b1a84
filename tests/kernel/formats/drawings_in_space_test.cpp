// Flat drawings as hosts see them that show models only.
#include "kernel/drawing/drawing.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/markup/gdt.h"
#include "kernel/tessellation/wires.h"
#include "models.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

// DXF has each code and each value on a line of its own. A bar stands for the line break here, so
// no value may hold one, and a text without bars, like that of the plotter file, passes unchanged.
Ref<ModelFile> Read(const char* name, std::string text) {
  std::ranges::replace(text, '|', '\n');
  return Load(Source::Memory(name, text), Everything()).model;
}

double LengthOf(RepresentationItem& item) {
  const auto& wire = dynamic_cast<const TessellationWire&>(*item.tessellation());
  double length = 0;
  ForEachPolyline(wire, [&](const Polyline& line) {
    // A closed line has one more piece, back to its start: with four points, i goes up to 4, and
    // line[4 % 4] is the first one.
    for (uint32_t i = 1; i < line.size + line.closed; ++i)
      length += Distance(wire.Point(line[i - 1]), wire.Point(line[i % line.size]));
  });
  return length;
}

// The cast throws for wires, so tests with mixed items check the type before they ask for an area.
double AreaOf(RepresentationItem& item) {
  return PropertiesOf(dynamic_cast<const Tessellation3D&>(*item.tessellation())).surface.mass;
}

TEST(DrawingsInSpaceTest, LayersHaveTheirLinesAreasAndTexts) {
  // A square of 4 with one of 2 inside, edge by edge. The solid area is 16 - 4. The pattern lines
  // lie at heights 0.5, 1.5, 2.5 and 3.5, and the hole leaves 2 of the middle ones.
  const std::string border =
      "91|2|92|1|93|4|72|1|10|0|20|0|11|4|21|0|72|1|10|4|20|0|11|4|21|4|72|1|10|4|20|4|11|0|21|4|"
      "72|1|10|0|20|4|11|0|21|0|97|0|92|1|93|4|72|1|10|1|20|1|11|3|21|1|72|1|10|3|20|1|11|3|21|3|"
      "72|1|10|3|20|3|11|1|21|3|72|1|10|1|20|3|11|1|21|1|97|0|";
  // The negative colour switches the layer Doors off. The block is inserted at x = 100 with double
  // width, so its line of length 1 adds 2 to the walls and ends at 102.
  const Ref<ModelFile> model =
      Read("plan.dxf",
           "0|SECTION|2|TABLES|0|LAYER|2|Doors|62|-1|0|ENDSEC|"
           "0|SECTION|2|BLOCKS|0|BLOCK|2|Stairs|10|0|20|0|0|LINE|8|Walls|10|0|20|0|11|1|21|0|"
           "0|TEXT|8|Walls|1|Up|10|0|20|0|40|1|0|TOLERANCE|8|Walls|10|0|20|0|1|{\\Fgdt;c}%%v2|0|ENDBLK|0|ENDSEC|"
           "0|SECTION|2|ENTITIES|0|LINE|8|Walls|10|0|20|0|11|3|21|4|0|LINE|8|Walls|10|0|20|0|11|0|21|2|"
           "0|LINE|8|Doors|10|0|20|0|11|1|21|0|0|HATCH|8|Floor|2|SOLID|70|1|75|0|" +
               border + "0|HATCH|8|Lines|2|ANSI31|70|0|75|0|" + border +
               "78|1|53|0|43|0|44|0.5|45|0|46|1|79|0|"
               "0|INSERT|8|Walls|2|Stairs|10|100|20|50|41|2|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  const ProductOccurrence& root = *model->roots.at(0);
  EXPECT_EQ(root.part->drawings.size(), 1u);
  ASSERT_THAT(NamesBelow(root), ElementsAre("plan", " Walls", " Doors", " Floor", " Lines"));

  const PartDefinition& walls = *Child(root, 0).part;
  ASSERT_EQ(walls.items.size(), 1u);  // however many lines
  EXPECT_NEAR(LengthOf(*walls.items[0]), 5 + 2 + 2, 1e-9);
  const auto notes = MarkupsOf(walls.annotations);
  // The text and the tolerance are written in the block, but in a plan they join the layer of its
  // entities.
  ASSERT_EQ(notes.size(), 2u);
  EXPECT_EQ(As<GdtMarkup>(notes[1])->Rows().at(0)->characteristic, GeometricCharacteristic::Flatness);
  EXPECT_NEAR(BoxOf(*walls.items[0]).max.x, 102, 1e-9);

  // A layer that is switched off stays in the tree and is only hidden.
  EXPECT_FALSE(Child(root, 1).graphics()->behaviour & GraphicsBehaviourShow);
  EXPECT_NEAR(AreaOf(FirstItem(Child(root, 2))), 12, 1e-9);  // with a hole
  EXPECT_NEAR(LengthOf(FirstItem(Child(root, 3))), 4 + 2 + 2 + 4, 1e-9);
}

// The layers are called a, b, c from the top. Levels must not fall along the list, since the test
// takes any level that isn't greater than the one before for the same height.
struct AreaCase {
  const char *name, *entities, *blocks;
  std::vector<int> levels;  // of the layers, from the one that is on top
};
// These names hold blanks and commas, which names of tests can't, so the cases are numbered and
// the name is printed beside them.
void PrintTo(const AreaCase& c, std::ostream* out) { *out << c.name; }

class DrawnAreas : public testing::TestWithParam<AreaCase> {};

// "#1A" stands for a square of the colour 1 whose lower left corner is at 0; that of "#1B" is at 1.
std::string WithSquares(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '#') {
      result += text[i];
      continue;
    }
    // Just one digit and one letter are read, so the 0 in "#1A0|HATCH" already belongs to the next
    // entity. "#2B" gives the colour 2 and a square from 1 to 3.
    const int color = text[i + 1] - '0', from = text[i + 2] - 'A';
    i += 2;
    const std::string low = std::to_string(from), high = std::to_string(from + 2);
    result += "62|" + std::to_string(color) + "|70|1|91|1|92|2|72|0|73|1|93|4|10|" + low + "|20|" + low + "|10|" +
              high + "|20|" + low + "|10|" + high + "|20|" + high + "|10|" + low + "|20|" + high + "|97|0|75|0|";
  }
  return result;
}

// So it is, too, where a model has heights: there, one line stands up.
TEST_P(DrawnAreas, SinkBelowThoseThatCoverThem) {
  for (const std::string mast : {"", "0|LINE|8|Mast|10|0|20|0|30|0|11|0|21|0|31|9|"}) {
    const Ref<ModelFile> model = Read(
        "plan.dxf", WithSquares("0|SECTION|2|BLOCKS|" + std::string(GetParam().blocks) +
                                "0|ENDSEC|0|SECTION|2|ENTITIES|" + GetParam().entities + mast + "0|ENDSEC|0|EOF|"));
    ASSERT_TRUE(model);
    std::map<std::string, double> heights;
    for (const auto& node : model->roots.at(0)->children())
      if (node->part && !node->part->items.empty()) heights[node->name()] = BoxOf(FirstItem(*node)).min.z;
    double above = 0;
    int level_above = 0;
    for (size_t i = 0; i < GetParam().levels.size(); ++i) {
      // A layer that is missing makes at() throw, so the case fails.
      const double height = heights.at(std::string(1, static_cast<char>('a' + i)));
      const int level = GetParam().levels[i];
      // The first layer is compared with height 0 and level 0: a level of 0 has to lie at exactly
      // 0, and the 1 of the last case below it.
      EXPECT_TRUE(level > level_above ? height < above : height == above) << i;
      above = height, level_above = level;
    }
    // Layers sink by less than a thousandth in all, however many steps they take here.
    for (const auto& [layer, height] : heights) EXPECT_GT(height, -0.001);
  }
}

// A, B and C run from 0 to 2, 1 to 3 and 2 to 4. In the first case b covers c and a covers b,
// which takes c two steps down although it meets a only at a corner. Neighbours just touch, and
// overlapping squares of one colour look the same in either order, so both pairs stay at 0.
INSTANTIATE_TEST_SUITE_P(
    Drawings, DrawnAreas,
    testing::Values(AreaCase{"house, terrace, lawn", "0|HATCH|8|c|#1A0|HATCH|8|b|#2B0|HATCH|8|a|#3C", "", {0, 1, 2}},
                    AreaCase{"neighbours", "0|HATCH|8|b|#1A0|HATCH|8|a|#2C", "", {0, 0}},
                    AreaCase{"one colour", "0|HATCH|8|b|#1A0|HATCH|8|a|#1B", "", {0, 0}},
                    AreaCase{"those of a block",
                             "0|HATCH|8|a|#1A0|INSERT|8|0|2|House|10|0|20|0|",
                             "0|BLOCK|2|House|10|0|20|0|0|HATCH|8|b|#2B0|ENDBLK|",
                             {1}}));

// Its lawn was drawn later, and sent to the back.
TEST(DrawingsInSpaceTest, UsersChooseWhatCoversOthers) {
  // The table gives the entity B the place of handle 1, which comes before A, so Lawn is drawn
  // first and House covers it.
  const Ref<ModelFile> model =
      Read("plan.dxf", WithSquares("0|SECTION|2|ENTITIES|0|HATCH|5|A|8|House|#1A0|HATCH|5|B|8|Lawn|#2A0|ENDSEC|"
                                   "0|SECTION|2|OBJECTS|0|SORTENTSTABLE|5|C|330|1F|331|B|5|1|0|ENDSEC|0|EOF|"));
  ASSERT_TRUE(model);
  const ProductOccurrence& root = *model->roots.at(0);
  ASSERT_THAT(NamesBelow(root), ElementsAre("plan", " Lawn", " House"));
  EXPECT_LT(BoxOf(FirstItem(Child(root, 0))).max.z, 0);
  EXPECT_EQ(BoxOf(FirstItem(Child(root, 1))).min.z, 0);
}

// On a slab they stay, and below a roof they don't.
TEST(DrawingsInSpaceTest, AreasDontSinkIntoFloors) {
  // Both hatches fill the same square, so Lawn would sink below House. With the slab at 0 it would
  // vanish in it and has to stay; at 5 the slab is far above and changes nothing. The mast gives
  // the drawing heights.
  for (const std::string height : {"0", "5"}) {
    const std::string end = '|' + height + '|';
    const Ref<ModelFile> model =
        Read("plan.dxf", WithSquares("0|SECTION|2|ENTITIES|0|HATCH|8|Lawn|#1A0|HATCH|8|House|#2A0|3DFACE|8|Slab|"
                                     "10|0|20|0|30" +
                                     end + "11|9|21|0|31" + end + "12|9|22|9|32" + end + "13|0|23|9|33" + end +
                                     "0|LINE|8|Mast|10|0|20|0|30|0|11|0|21|0|31|9|0|ENDSEC|0|EOF|"));
    ASSERT_TRUE(model);
    EXPECT_EQ(BoxOf(FirstItem(Child(*model->roots.at(0), 0))).max.z < 0, height == "5");
  }
}

// Each second row begins half a brick later, which patterns can't say of one family of lines.
TEST(DrawingsInSpaceTest, BricksAreShifted) {
  // The lines stand upright, and each next one is moved by (1, 1), so dashes of 1 with gaps of 1
  // begin at 0 and 1 in turn. The pattern starts at x = 1000000.25: a million steps back is an
  // even number, so the dash at 0.25 begins at 0 and that at 1.25 begins at 1.
  const Ref<ModelFile> model =
      Read("wall.dxf",
           "0|SECTION|2|ENTITIES|0|HATCH|8|0|10|0|20|0|30|0|2|BRICKS|70|0|91|1|92|2|72|0|73|1|93|4|10|0|20|0|10|5|20|0|"
           "10|5|20|2|10|0|20|2|97|0|75|0|78|1|53|90|43|1000000.25|44|0|45|1|46|1|79|2|49|1|49|-1|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  auto& wire = dynamic_cast<const TessellationWire&>(*FirstItem(Child(*model->roots.at(0), 0)).tessellation());
  std::vector<std::pair<double, double>> starts;
  ForEachPolyline(wire, [&](const Polyline& line) {
    const Vec3 start = wire.Point(line[0]);
    starts.emplace_back(std::floor(start.x), std::round(start.y));
  });
  std::ranges::sort(starts);
  using P = std::pair<double, double>;
  EXPECT_THAT(starts, ElementsAre(P{0, 0}, P{1, 1}, P{2, 0}, P{3, 1}, P{4, 0}));
}

// Three dashes with a gap behind them and a last one fit into the first line; the second is too short for a gap.
TEST(DrawingsInSpaceTest, HiddenEdgesHaveGaps) {
  // The scale 2 makes dashes of 2 and gaps of 1. Three times 3 and a last 2 fill the 11 of the
  // first line; the 4 of the second is less than dash, gap and dash, so it is drawn whole.
  const Ref<ModelFile> model = Read(
      "part.dxf",
      "0|SECTION|2|TABLES|0|LTYPE|2|HIDDEN|49|1|49|-0.5|0|ENDSEC|0|SECTION|2|ENTITIES|"
      "0|LINE|8|0|6|HIDDEN|48|2|10|0|20|0|11|11|21|0|0|LINE|8|0|6|HIDDEN|48|2|10|0|20|0|11|4|21|0|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  const PartDefinition& part = *Child(*model->roots.at(0), 0).part;
  ASSERT_EQ(part.items.size(), 2u);
  // The sums hold whichever item comes first. That of the ends shows that the last dash reaches
  // the end of its line.
  EXPECT_NEAR(LengthOf(*part.items[0]) + LengthOf(*part.items[1]), 11 - 3 + 4, 1e-6);
  EXPECT_NEAR(BoxOf(*part.items[0]).max.x + BoxOf(*part.items[1]).max.x, 11 + 4, 1e-6);
}

// A border with a corner, an arrow head, and a dot, which is drawn as a ring without a hole.
TEST(DrawingsInSpaceTest, LinesAreAsWideAsTheySay) {
  const Ref<ModelFile> model =
      Read("signs.dxf",
           "0|SECTION|2|ENTITIES|0|LWPOLYLINE|8|Border|43|2|10|0|20|0|10|10|20|0|10|10|20|10|"
           "0|POLYLINE|8|Arrow|66|1|70|0|0|VERTEX|10|0|20|0|40|3|41|0|0|VERTEX|10|4|20|0|0|SEQEND|"
           "0|LWPOLYLINE|8|Dot|70|1|43|1|10|0|20|0|42|1|10|1|20|0|42|1|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  const auto area_of = [&](size_t layer) {
    double area = 0;
    for (const auto& item : Child(*model->roots.at(0), layer).part->items)
      if (dynamic_cast<const Tessellation3D*>(item->tessellation())) area += AreaOf(*item);
    return area;
  };
  // The corner adds outside what it takes away inside, so the area is the width times the 20 of
  // the middle line.
  EXPECT_NEAR(area_of(0), 2 * 20, 1e-6);
  EXPECT_NEAR(area_of(1), 3 * 4 / 2., 1e-6);
  // Two half circles of radius 0.5 and width 1 reach from the centre to radius 1. The tolerance
  // leaves room for straight pieces in place of arcs.
  EXPECT_NEAR(area_of(2), M_PI, 0.05);
}

// Old buildings are made of lines that are pulled upwards, and of blocks with such.
TEST(DrawingsInSpaceTest, WallsAreAsHighAsTheySay) {
  // The corners of a SOLID go in a zigzag, the third above the first, which makes a square here.
  // Its thickness is negative and goes down, but its area has to count as usual.
  const Ref<ModelFile> model =
      Read("house.dxf",
           "0|SECTION|2|BLOCKS|0|BLOCK|2|Column|10|0|20|0|0|CIRCLE|8|0|39|2|10|0|20|0|40|1|0|ENDBLK|0|ENDSEC|"
           "0|SECTION|2|ENTITIES|0|LINE|8|Wall|39|3|10|0|20|0|11|4|21|0|0|SOLID|8|Slab|39|-1|10|0|20|0|11|2|21|0|"
           "12|0|22|2|13|2|23|2|0|INSERT|8|0|2|Column|10|9|20|0|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  const auto area_of = [&](size_t child) {
    double area = 0;
    const ProductOccurrence& node = Child(*model->roots.at(0), child);
    // A node without a part of its own, like that of an inserted block, has its items in its
    // prototype.
    for (const auto& item : (node.part ? *node.part : *node.prototype()->part).items)
      if (dynamic_cast<const Tessellation3D*>(item->tessellation())) area += AreaOf(*item);
    return area;
  };
  // The line becomes a single open face, while slab and column are closed: 2 * 4 and 2 * pi are
  // their tops and bottoms.
  EXPECT_NEAR(area_of(0), 3 * 4, 1e-6);
  EXPECT_NEAR(area_of(1), 2 * 4 + 4 * 2, 1e-6);
  EXPECT_NEAR(area_of(2), 2 * M_PI + 2 * 2 * M_PI, 0.1);
}

// Forty blocks, each of which shows the next one twice: a million million texts.
TEST(DrawingsInSpaceTest, BlocksCantAskForAnyNumber) {
  std::string blocks = "0|SECTION|2|BLOCKS|";
  // B0 to B38 each double the number, so 2^39 texts would come of it, more than can be unfolded in
  // time or memory. The loader has to stop early and still give a model.
  for (int i = 0; i < 40; ++i) {
    const std::string next = "0|INSERT|8|0|10|0|20|1|2|B" + std::to_string(i + 1) + "|";
    blocks += "0|BLOCK|2|B" + std::to_string(i) + "|10|0|20|0|" + (i < 39 ? next + next : "0|TEXT|8|0|1|?|40|1|") +
              "0|ENDBLK|";
  }
  const Ref<ModelFile> model =
      Read("many.dxf", blocks + "0|ENDSEC|0|SECTION|2|ENTITIES|0|INSERT|8|0|10|0|20|0|2|B0|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  EXPECT_LT(Child(*model->roots.at(0), 0).part->annotations.size(), 500'000u);
}

TEST(DrawingsInSpaceTest, SheetsStandSideBySide) {
  const Ref<ModelFile> model = Read("plot.plt", "IN;SP1;PU0,0;PD4000,0,4000,4000;PG;PU0,0;PD4000,0,4000,4000;PG;");
  ASSERT_TRUE(model);
  ASSERT_EQ(model->roots.at(0)->part->drawings.at(0)->sheets.size(), 2u);
  const Box box = BoxOf(FirstItem(Child(*model->roots.at(0), 0)));
  // Two sheets of 100 with a tenth of their width between them: 100 + 10 + 100.
  EXPECT_NEAR(box.max.x - box.min.x, 2.1 * 100, 1e-3);  // 40 units are a millimetre
  EXPECT_NEAR(box.max.y - box.min.y, 100, 1e-3);
}

// Faces of no colour are white, to be seen from all sides; arrows and wide lines are ink, as on paper.
TEST(DrawingsInSpaceTest, FilledShapesOfModelsAreInk) {
  const Ref<ModelFile> model = Read(
      "part.dxf",
      "0|SECTION|2|ENTITIES|0|3DFACE|8|Roof|10|0|20|0|30|0|11|4|21|0|31|0|12|4|22|4|32|3|"
      "0|SOLID|8|Arrow|10|0|20|0|11|4|21|0|12|4|22|1|0|LWPOLYLINE|8|Road|43|2|10|0|20|0|10|9|20|0|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  const auto color_of = [&](size_t layer) { return ColorOf(*Child(*model->roots.at(0), layer).part->items.back()); };
  EXPECT_EQ(color_of(0), (Color{1, 1, 1}));
  EXPECT_EQ(color_of(1), (Color{0, 0, 0}));
  EXPECT_EQ(color_of(2), (Color{0, 0, 0}));
}

// One line that stands up makes a plan a model.
TEST(DrawingsInSpaceTest, ModelsInSpaceKeepWhatLiesFlat) {
  const Ref<ModelFile> model = Read(
      "part.dxf",
      "0|SECTION|2|BLOCKS|0|BLOCK|2|Door|10|0|20|0|0|LINE|8|0|10|0|20|0|11|1|21|0|0|ENDBLK|0|ENDSEC|"
      "0|SECTION|2|ENTITIES|0|LINE|8|0|10|0|20|0|30|0|11|1|21|0|31|5|"
      "0|HATCH|8|Floor|10|0|20|0|30|2|2|SOLID|70|1|91|1|92|2|72|0|73|1|93|4|10|0|20|0|10|4|20|0|10|4|20|4|10|0|20|4|"
      "97|0|75|0|"
      "0|LEADER|8|Notes|71|1|3|S|10|0|20|0|10|5|20|5|"
      "0|INSERT|8|0|66|1|2|Door|10|0|20|0|0|ATTRIB|8|0|1|T30|10|0|20|0|40|1|0|SEQEND|"
      "0|XLINE|8|0|10|0|20|0|11|1|21|0|0|ENDSEC|0|EOF|");
  ASSERT_TRUE(model);
  const ProductOccurrence& root = *model->roots.at(0);
  // In a model, the block Door stays a node of its own, whereas in a plan its lines join the
  // layers.
  ASSERT_THAT(NamesBelow(root), ElementsAre("part", " 0", " Floor", " Notes", " Door"));
  EXPECT_EQ(Child(root, 0).part->items.size(), 1u);
  // This is the attribute T30, which comes with the insert but lies on layer 0.
  EXPECT_EQ(Child(root, 0).part->annotations.size(), 1u);
  EXPECT_NEAR(AreaOf(FirstItem(Child(root, 1))), 16, 1e-9);
  EXPECT_NEAR(BoxOf(FirstItem(Child(root, 1))).min.z, 2, 1e-9);
  EXPECT_EQ(Child(root, 2).part->items.size(), 2u);  // a line and its arrow
}

}  // namespace
}  // namespace kvn::kernel
