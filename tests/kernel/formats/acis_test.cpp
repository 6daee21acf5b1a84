// ACIS files as systems of three decades write them: the same body in the words of each version, text and binary.
#include <cmath>
#include <numbers>
#include <sstream>

#include "kernel/engines/mass_properties.h"
#include "kernel/formats/binary_acis.h"
#include "kernel/formats/models.h"
#include "kernel/model/place.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

constexpr double kPi = std::numbers::pi;

struct Found {
  int solids = 0, sheets = 0;
  double volume = 0, area = 0;  // in the unit of the file
};

Found Read(const std::string& content) {
  Found found;
  const Ref<ModelFile> model = Load(Source::Memory("body.sat", content), {}).model;
  if (!model) return found;
  ForEachItem(*model, [&](const RepresentationItem& item, const Place&) {
    const auto* const body = As<BrepModel>(&item);
    if (!body) return;
    ++(body->solid ? found.solids : found.sheets);
    const MassProperties properties = PropertiesOf(*body->brep);
    found.volume += body->solid ? properties.volume.mass : 0;
    found.area += properties.surface.mass;
  });
  return found;
}

TEST(AcisTest, TheSameBallInTheWordsOfEachVersion) {
  const struct {
    const char *version, *text;
  } cases[] = {// Without an end, and without limits of surfaces.
               {"1.5",
                "105 5 1 0\nbody $-1 $1 $-1 $-1 #\nlump $-1 $-1 $2 $0 #\nshell $-1 $-1 $-1 $3 $1 #\n"
                "face $-1 $-1 $-1 $2 $-1 $4 forward single #\nsphere-surface $-1 0 0 0 3 1 0 0 0 0 1 0 #\n"},
               // As drawings have it: numbers for choices.
               {"1.6",
                "106 5 1 0\nbody $-1 $1 $-1 $-1 #\nlump $-1 $-1 $2 $0 #\nshell $-1 $-1 $-1 $3 $1 #\n"
                "face $-1 $-1 $-1 $2 $-1 $4 1 0 #\nsphere-surface $-1 0 0 0 -3 1 0 0 0 0 1 0 0 0 0 0 #\n"
                "End-of-ACIS-data\n"},
               // Numbered records in any order, one of them taken out, and a limit left out.
               {"4.0",
                "400 0 1 0\n8 Some CAD 12 ACIS 4.00 NT 24 Thu Jan 01 00:00:00 1970\n1 1e-6 1e-10\n"
                "-0 body $-1 $1 $-1 $-1 #\n-5 sphere-surface $-1 0 0 0 3 1 0 0 0 0 1 forward_v I I I #\n"
                "-4 face $9 $-1 $-1 $2 $-1 $5 forward single #\n-1 lump $-1 $-1 $2 $0 #\n"
                "-2 shell $-1 $-1 $-1 $4 $-1 $1 #\nEnd-of-ACIS-data\n"},
               {"7.0",
                "700 0 1 0\n@8 Some CAD @11 ACIS 7.0 NT @24 Thu Jan 01 00:00:00 1970\n1 1e-6 1e-10\n"
                "body $-1 -1 $-1 $1 $-1 $-1 #\nlump $-1 -1 $-1 $-1 $2 $0 #\nshell $-1 -1 $-1 $-1 $-1 $3 $-1 $1 #\n"
                "face $-1 -1 $-1 $-1 $-1 $2 $-1 $4 forward single #\n"
                "sphere-surface $-1 -1 $-1 0 0 0 3 1 0 0 0 0 1 forward_v I I I I #\nEnd-of-ACIS-data\n"},
               // With boxes around all, a signature, and former states.
               {"28.0",
                "2800 0 1 1\n8 Some CAD 12 ACIS 28.0 NT 24 Thu Jan 01 00:00:00 1970\n1 1e-6 1e-10\nT @4 ABCD\n"
                "body $-1 -1 -1 $-1 0 $1 $-1 $-1 T -3 -3 -3 3 3 3 #\nlump $-1 -1 -1 $-1 $-1 $2 $0 T -3 -3 -3 3 3 3 #\n"
                "shell $-1 -1 -1 $-1 $-1 $-1 $3 $-1 $1 T -3 -3 -3 3 3 3 #\n"
                "face $-1 -1 -1 $-1 $-1 $-1 $2 $-1 $4 forward single T -3 -3 -3 3 3 3 F #\n"
                "sphere-surface $-1 -1 -1 $-1 0 0 0 3 1 0 0 0 0 1 forward_v I I I I #\n"
                "Begin-of-ACIS-History-Data\nbody $-1 -1 -1 $-1 0 $1 $-1 $-1 T -3 -3 -3 3 3 3 #\n"},
               // Faces of solids are the only ones.
               {"1.3",
                "103 5 0 0\nbody $-1 $1 $-1 $-1 #\nlump $-1 $-1 $2 $0 #\nshell $-1 $-1 $-1 $3 $1 #\n"
                "face $-1 $-1 $-1 $2 $-1 $4 0 #\nsphere-surface $-1 0 0 0 3 1 0 0 0 0 1 0 #\n"}};
  for (const auto& [version, text] : cases) {
    SCOPED_TRACE(version);
    EXPECT_EQ(Read(text).solids, 1);
    EXPECT_NEAR(Read(text).volume, 36 * kPi, 1e-7);
  }
  for (const size_t binary : {0, 1}) {  // without the texts of a header
    SCOPED_TRACE(std::string("binary ") + cases[binary].version);
    EXPECT_NEAR(Read(BinarySat(cases[binary].text)).volume, 36 * kPi, 1e-7);
  }
}

TEST(AcisTest, CurvesMayStandAlone) {
  const LoadedModel loaded = Load(
      Source::Memory("a.sat",
                     "400 0 1 0\n8 Some CAD 12 ACIS 4.00 NT 24 Thu Jan 01 00:00:00 1970\n1 1e-6 1e-10\n"
                     "edge $-1 $1 $2 $-1 $3 forward #\nvertex $-1 $0 $4 #\nvertex $-1 $0 $5 #\n"
                     "straight-curve $-1 0 0 0 1 0 0 I I #\npoint $-1 0 0 0 #\npoint $-1 5 0 0 #\nEnd-of-ACIS-data\n"),
      Everything());
  ASSERT_TRUE(loaded.model);
  EXPECT_EQ(loaded.model->roots.at(0)->part->items.size(), 1u);
}

TEST(AcisTest, FilesThatEndEarlyAreNothingSpecial) {
  const std::string whole = BinarySat(
      "106 5 1 0\nbody $-1 $1 $-1 $-1 #\nlump $-1 $-1 $2 $0 #\nshell $-1 $-1 $-1 $3 $1 #\n"
      "face $-1 $-1 $-1 $2 $-1 $4 forward single #\nsphere-surface $-1 0 0 0 3 1 0 0 0 0 1 forward_v I I I I #\n");
  for (size_t size = 0; size < whole.size(); ++size) EXPECT_LE(Read(whole.substr(0, size)).solids, 1);
  EXPECT_EQ(Read(whole).solids, 1);
}

// A face that is all of its surface, whose definition stands before it.
std::string Sheet(const std::string& surface, const std::string& before = "") {
  return "400 0 1 0\n8 Some CAD 12 ACIS 4.00 NT 24 Thu Jan 01 00:00:00 1970\n1 1e-6 1e-10\n"
         "body $-1 $1 $-1 $-1 #\nlump $-1 $-1 $2 $0 #\nshell $-1 $-1 $-1 $3 $-1 $1 #\n"
         "face $-1 $-1 $-1 $2 $-1 $4 forward double out #\n" +
         surface + " #\n" + before + "End-of-ACIS-data\n";
}

// Not all files have a spline beside what it was made from.
TEST(AcisTest, SurfacesThatAreKnownByHowTheyWereMade) {
  const std::string line = "straight 2 0 0 0 0 1 F 0 F 5 ",
                    circle = "ellipse 0 0 0 0 0 1 2 0 0 1 F 0 F 1.5707963267948966 ";
  const struct {
    const char* what;
    std::string surface;
    double area;
  } cases[] = {{"turned", "rotsur " + line + "0 0 0 0 0 1 F 0 F 5 F 0 F 6.283185307179586 0 0 0 0 0 0", 20 * kPi},
               {"sum of curves",
                "sumsur " + circle +
                    "intcurve forward { exactcur nubs 1 open 2 0 1 1 1 0 0 0 0 0 5 0 "
                    "null_surface null_surface nullbs nullbs I I 0 0 0 } I I 0 0 0 I I I I",
                5 * kPi},
               {"ruled", "rulesur " + line + "straight 2 3 0 0 0 1 F 0 F 5 ", 15},
               {"pipe", "pipesur 1 " + circle + circle + "I I", 8 * kPi * kPi},
               {"wound tube",
                "helix_spl_circ I I F 0 F 6.283185307179586 0 F 0 F 6.283185307179586 0 0 0 3 0 0 0 3 0 0 0 4 0 0 0 1 "
                "null_surface null_surface nullbs nullbs 1",
                119.795},
               {"spline after its parts",
                "rotsur " + line +
                    "0 0 0 0 0 1 nubs 1 1 open open none none 2 2 0 1 1 1 0 1 1 1 "
                    "0 0 0 1 0 0 0 2 0 1 2 0 0 0 0 0 0 0 0",
                2}};
  for (const auto& [what, surface, area] : cases) {
    SCOPED_TRACE(what);
    const Found found = Read(Sheet("spline-surface $-1 forward { " + surface + " } I I I I"));
    EXPECT_EQ(found.sheets, 1);
    EXPECT_NEAR(found.area, area, 1e-3 * area);
  }
}

// A square that winds about an axis. Its sides are straps that only their borders tell.
std::string Coil(double radius, double side, double rise, double angle) {
  std::vector<std::string> records;
  const auto text = [](auto... values) {
    std::ostringstream words;
    words.precision(17);
    ((words << values << ' '), ...);
    return words.str();
  };
  const auto add = [&](const std::string& record) {
    records.push_back(record + "#\n");
    return "$" + std::to_string(records.size() - 1);
  };
  enum { Faces = 3, Loops = 9, Edges = 15, CoEdges = 27, Vertices = 51 };
  const auto at = [](int begin, int i) { return "$" + std::to_string(begin + i); };
  const auto corner = [&](int k) { return std::pair(radius + (k % 4 == 1 || k % 4 == 2) * side, (k % 4 > 1) * side); };
  add("body $-1 $1 $-1 $-1 "), add("lump $-1 $-1 $2 $0 "), add("shell $-1 $-1 $-1 $3 $-1 $1 ");
  constexpr int kGeometry = 59;  // surfaces of the faces, curves of the edges, points
  for (int i = 0; i < 6; ++i)
    add(text("face $-1", i < 5 ? at(Faces, i + 1) : "$-1", at(Loops, i), "$2 $-1", at(kGeometry, i), "forward single"));
  for (int i = 0; i < 6; ++i) add(text("loop $-1 $-1", at(CoEdges, 4 * i), at(Faces, i)));
  // Four helices, and the sides of the first and the last square.
  for (int i = 0; i < 12; ++i) {
    const int k = i % 4,
              from = i < 4   ? k
                     : i < 8 ? k
                             : 4 + k,
              to = i < 4   ? 4 + k
                   : i < 8 ? (k + 1) % 4
                           : 4 + (k + 1) % 4;
    add(text("edge $-1", at(Vertices, from), at(Vertices, to), at(CoEdges, 4 * k), at(kGeometry, 6 + i), "forward"));
  }
  for (int face = 0; face < 6; ++face)
    for (int i = 0; i < 4; ++i) {
      const int next = (face + 1) % 4, strap[] = {face, 8 + face, next, 4 + face};
      const int edge = face < 4 ? strap[i] : face == 4 ? 4 + i : 8 + 3 - i;
      const bool is_reversed = face < 4 ? i > 1 : face == 5;
      add(text("coedge $-1", at(CoEdges, 4 * face + (i + 1) % 4), at(CoEdges, 4 * face + (i + 3) % 4), "$-1",
               at(Edges, edge), is_reversed ? "reversed" : "forward", at(Loops, face), "$-1"));
    }
  for (int i = 0; i < 8; ++i) add(text("vertex $-1", at(Edges, i % 4), at(kGeometry, 18 + i)));
  for (int i = 0; i < 4; ++i) add("spline-surface $-1 forward { helix_spl_line 1 2 3 } I I I I ");
  add("plane-surface $-1 0 0 0 0 -1 0 1 0 0 forward_v I I I I ");
  add(text("plane-surface $-1 0 0 0", -std::sin(angle), std::cos(angle), "0 0 0 1 forward_v I I I I"));
  const auto point = [&](int k, bool is_end) {
    const auto [reach, height] = corner(k);
    const double turned = is_end ? angle : 0;
    return text(reach * std::cos(turned), reach * std::sin(turned), height + rise * turned / (2 * kPi));
  };
  for (int k = 0; k < 4; ++k) {
    const auto [reach, height] = corner(k);
    add(text("intcurve-curve $-1 forward { helix_int_cur F 0 F", angle, "0 0", height, reach, "0 0 0", reach, "0 0 0",
             rise, "0 0 0 1 null_surface null_surface nullbs nullbs } I I"));
  }
  for (const bool is_end : {false, true})
    for (int k = 0; k < 4; ++k) {
      const auto [from, low] = corner(k);
      const auto [to, high] = corner(k + 1);
      const double turned = is_end ? angle : 0, out = (to - from) / side;
      add(text("straight-curve $-1", point(k, is_end), out * std::cos(turned), out * std::sin(turned),
               (high - low) / side, "I I"));
    }
  for (int i = 0; i < 8; ++i) add(text("point $-1", point(i % 4, i > 3)));
  std::string all = "400 0 1 0\n8 Some CAD 12 ACIS 4.00 NT 24 Thu Jan 01 00:00:00 1970\n1 1e-6 1e-10\n";
  for (const std::string& record : records) all += record;
  return all + "End-of-ACIS-data\n";
}

TEST(AcisTest, CoilsWithStraightProfileFollowTheirBorders) {
  const double radius = 10, side = 1.5, angle = 5 * kPi;
  for (const double rise : {4., -4.}) {
    SCOPED_TRACE(rise);
    const Found found = Read(Coil(radius, side, rise, angle));
    EXPECT_EQ(found.solids, 1);
    const double volume = angle * side * side * (radius + side / 2);
    EXPECT_NEAR(found.volume, volume, 1e-5 * volume);
  }
}

// The tip of the core of a torus without a hole: what the border leaves of the core is larger.
TEST(AcisTest, CoresOfToriAreCutOnTheRightSide) {
  const Found found = Read(
      "400 0 1 0\n8 Some CAD 12 ACIS 4.00 NT 24 Thu Jan 01 00:00:00 1970\n1 1e-6 1e-10\n"
      "body $-1 $1 $-1 $-1 #\nlump $-1 $-1 $2 $0 #\nshell $-1 $-1 $-1 $3 $-1 $1 #\n"
      "face $-1 $4 $5 $2 $-1 $7 forward single #\nface $-1 $-1 $6 $2 $-1 $8 forward single #\n"
      "loop $-1 $-1 $9 $3 #\nloop $-1 $-1 $10 $4 #\n"
      "torus-surface $-1 0 0 0 0 0 1 -1 2 1 0 0 forward_v I I I I #\n"
      "plane-surface $-1 0 0 1 0 0 -1 1 0 0 forward_v I I I I #\n"
      "coedge $-1 $9 $9 $10 $11 forward $5 $-1 #\ncoedge $-1 $10 $10 $9 $11 reversed $6 $-1 #\n"
      "edge $-1 $12 $12 $9 $13 forward #\nvertex $-1 $11 $14 #\n"
      "ellipse-curve $-1 0 0 1 0 0 1 0.7320508075688772 0 0 1 I I #\npoint $-1 0.7320508075688772 0 1 #\n"
      "End-of-ACIS-data\n");
  EXPECT_EQ(found.solids, 1);
  EXPECT_NEAR(found.volume, 0.52505, 1e-4);
}

TEST(AcisTest, BodiesHaveTheirNamesLooksAndPlaces) {
  const std::string text =
      "700 0 1 0\n@8 Some CAD @11 ACIS 7.0 NT @24 Thu Jan 01 00:00:00 1970\n25.4 1e-6 1e-10\n"
      "body $5 -1 $-1 $1 $-1 $4 #\nlump $-1 -1 $-1 $-1 $2 $0 #\nshell $-1 -1 $-1 $-1 $-1 $3 $-1 $1 #\n"
      "face $7 -1 $-1 $-1 $-1 $2 $-1 $9 forward single #\n"
      "transform $-1 -1 0 1 0 -1 0 0 0 0 1 10 0 0 0.5 rotate no_reflect no_shear #\n"
      "rgb_color-st-attrib $-1 -1 $6 $-1 $0 0 0.5 1 #\n"
      "string_attrib-name_attrib-gen-attrib $-1 -1 $8 $5 $0 2 1 1 1 @17 ATTRIB_XACIS_NAME @8 Ball # 1 #\n"
      "truecolor-adesk-attrib $-1 -1 $-1 $-1 $3 -1023475712 #\n"
      "integer_attrib-name_attrib-gen-attrib $-1 -1 $-1 $6 $0 2 1 1 1 @5 Parts 12 #\n"
      "sphere-surface $-1 -1 $-1 4 0 0 2 1 0 0 0 0 1 forward_v I I I I #\nEnd-of-ACIS-data\n";
  LoadOptions options;
  options.meshes = false;
  const Ref<ModelFile> model = Load(Source::Memory("ball.sat", text), options).model;
  ASSERT_TRUE(model);
  EXPECT_EQ(model->unit, 25.4);
  RepresentationItem& ball = FirstItem(*model->roots.at(0));
  EXPECT_EQ(ball.name(), "Ball # 1");
  EXPECT_TRUE(ball.tessellation());  // always
  EXPECT_EQ(ColorOf(ball), (Color{0, 0.5f, 1}));
  ASSERT_EQ(ball.attributes().size(), 1u);
  EXPECT_EQ(ball.attributes()[0]->values.at(0).value, (decltype(AttributeValue::value)("12")));
  const BrepData& body = *As<BrepModel>(&ball)->brep;
  const Style* const style = Tables().StyleAt(body.FaceGraphics(0)->style);
  EXPECT_EQ(ColorOf(*style), (Color{1, 0, 0}));
  const MassProperties properties = PropertiesOf(body);
  EXPECT_NEAR(properties.volume.mass, 4 * kPi / 3, 1e-6);
  EXPECT_NEAR(Length(properties.volume.center - Vec3{10, 2, 0}), 0, 1e-6);
}

}  // namespace
}  // namespace kvn::kernel
