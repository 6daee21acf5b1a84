// The modeller's surfaces and curves of CATIA V5: where their own parameters lead.
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <Geom_Line.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <cmath>
#include <numbers>

#include "kernel/bodies/face_maker.h"
#include "kernel/bodies/flat_surface.h"
#include "kernel/formats/catia/finished_body.h"
#include "kernel/formats/catia/modeller_geometry.h"
#include "kernel/formats/made_files.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using namespace catia;
using Type = ModellerObject::Type;
using std::string_literals::operator""s;

constexpr double kPi = std::numbers::pi;

std::string Doubles(const std::vector<double>& values) {
  std::string bytes;
  // Eight bytes for each value, without a count; the reader has to know from the type how many
  // follow.
  for (const double value : values) bytes += BytesOf(value);
  return bytes;
}

std::string Wholes(const std::vector<int>& values) {
  std::string bytes;
  // One byte for each value, so 63 is the greatest: 5 becomes 21.
  for (const int value : values) bytes += static_cast<char>(4 * value + 1);
  return bytes;
}

// Two knots of a spline without inner ones.
std::string Knots(int degree, double first, double last) {
  // Both knots count degree + 1 times, which clamps the spline to its first and last pole and
  // leaves degree + 1 poles: 2 for a line, 4 for a cubic.
  return Wholes({degree, 1, 1, 2, 0}) + Doubles({first, last}) + Wholes({degree + 1, degree + 1});
}

// Objects that tell their numbers.
class Objects {
 public:
  // References are one byte, 0x80 plus the number, so a test can refer to the first 127 objects
  // only. What an object refers to has to be added before it, as its number isn't known earlier.
  uint32_t Add(Type type, const std::vector<uint32_t>& references, const std::string& rest) {
    std::string content(1, static_cast<char>(0x80 + references.size()));
    for (const uint32_t reference : references) content += static_cast<char>(0x80 + reference);
    content += rest;
    bytes_ += BytesOf("\xA8\3"s, type, static_cast<uint32_t>(content.size()), ++last_, content);
    return last_;
  }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
  uint32_t last_ = 0;
};

const std::string kAxes = Doubles({0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1});  // an origin and three directions

uint32_t Plane(Objects& objects) {
  // An origin, the directions x and y, and borders from -100 to 100, so that the surface's own
  // parameters are x and y.
  return objects.Add(Type::Plane, {}, Doubles({0, 0, 0, 1, 0, 0, 0, 1, 0, -100, 100, -100, 100, 0, 0}));
}
uint32_t Cylinder(Objects& objects) {
  // The radius is 2 and the first parameter is a length along the circle, hence the range to 4 *
  // pi for a whole turn. A parameter of pi is therefore a quarter turn and leads to (0, 2).
  return objects.Add(Type::Cylinder, {}, Doubles({0, 0, 0, 1, 0, 0, 0, 1, 0, 2, 0, 4 * kPi, 0, 10}));
}
uint32_t Sphere(Objects& objects) {
  // The ranges are angles, but parameters are angles times the last number, 2. So (pi, pi / 2)
  // means 90 degrees around and 45 degrees up.
  return objects.Add(Type::Sphere, {}, kAxes + Doubles({2, 0, 2 * kPi, -kPi / 2, kPi / 2, 2}));
}
uint32_t UprightLine(Objects& objects) {
  // From (2, 0, 0) to (2, 0, 10) with knots at 0 and 10, so that the parameter equals z. The 0
  // before the poles goes with a spline that has no weights.
  return objects.Add(Type::SplineInSpace, {}, Knots(1, 0, 10) + Wholes({0}) + Doubles({2, 0, 0, 2, 0, 10}));
}

struct SurfaceCase {
  const char* name;
  // Adds the surface, after whatever it refers to, and returns the number of the surface itself.
  uint32_t (*make)(Objects&);
  double u, v;
  gp_XYZ point;
};
// The cosine of 45 degrees, not one half; also the middle weight that makes a spline of degree 2 a
// quarter of a circle.
const double kHalf = std::sqrt(0.5);
const SurfaceCase kSurfaces[] = {
    {"cylinder", Cylinder, kPi, 3, {0, 2, 3}},
    {"cone",
     [](Objects& objects) {
       // Half the opening angle is 45 degrees and the second parameter runs along the slope, so a
       // way of sqrt(2) adds 1 to the radius of 2 and 1 to the height.
       return objects.Add(Type::Cone, {}, kAxes + Doubles({kPi / 4, 2, 0, 2 * kPi, 0, 10, 2}));
     },
     kPi,
     std::sqrt(2),
     {0, 3, 1}},
    {"sphere", Sphere, kPi, kPi / 2, {0, 2 * kHalf, 2 * kHalf}},
    {"torus",
     [](Objects& objects) {
       // Both radii are repeated at the end as factors of the angles, so with the small radius of
       // 1 a second parameter of pi / 2 is a quarter turn, to the top of the tube.
       return objects.Add(Type::Torus, {},
                          kAxes + Doubles({5, 1, 0, 2 * kPi, 0, 2 * kPi, 0, 2 * kPi, 0, 2 * kPi, 5, 1}));
     },
     0,
     kPi / 2,
     {5, 0, 1}},
    {"extrusion",
     [](Objects& objects) {
       return objects.Add(Type::Extrusion, {UprightLine(objects)}, Doubles({0, 1, 0, 0, 10}));
     },
     3,
     4,
     {2, 4, 3}},
    {"extrusion of a curve told by points",
     [](Objects& objects) {
       // Values at both knots are listed coordinate by coordinate: x 2, 2; y 0, 0; z 0, 10; then
       // the slopes in the same order, and six zeros for the second derivatives. A slope of 1 in z
       // over a length of 10 keeps the curve straight, with z as its parameter.
       const uint32_t line =
           objects.Add(Type::BentInSpace, {},
                       Knots(5, 0, 10) + Wholes({2}) + Doubles({2, 2, 0, 0, 0, 10, 0, 0, 0, 0, 1, 1}) + "\1" +
                           Doubles(std::vector<double>(6)) + Doubles({0, 10}));
       return objects.Add(Type::Extrusion, {line}, Doubles({0, 1, 0, 0, 10}));
     },
     3,
     4,
     {2, 4, 3}},
    {"extruded ellipse",
     [](Objects& objects) {
       // The parameter of an ellipse is the angle times the hypotenuse of its radii, here sqrt(1 +
       // 9). A quarter turn is thus at sqrt(10) * pi / 2 and leads to the end of the second
       // radius, (0, 3).
       const uint32_t ellipse = objects.Add(Type::EllipseOnSurface, {Plane(objects)},
                                            Doubles({0, 0}) + Wholes({1, 1}) + Doubles({1, 3, 0, 0, 20}));
       return objects.Add(Type::Extrusion, {ellipse}, Doubles({0, 0, 1, 0, 10}));
     },
     std::sqrt(10) * kPi / 2,
     4,
     {0, 3, 4}},
    {"revolution",
     [](Objects& objects) {
       // The first parameter runs along the profile, the second around the axis as the angle times
       // the last number, 2. So pi is a quarter turn here too.
       return objects.Add(Type::Revolution, {UprightLine(objects)},
                          kAxes + Doubles({0, 2 * kPi, 0, 10}) + Wholes({1, 1}) + Doubles({2}));
     },
     3,
     kPi,
     {0, 2, 3}},
    {"parallel",
     [](Objects& objects) { return objects.Add(Type::Parallel, {Cylinder(objects)}, Doubles({1})); },
     kPi,
     3,
     {0, 3, 3}},
    {"fillet",
     [](Objects& objects) {
       // Each knot has a row of ten: a point on either border, the centre, and the angle between
       // them. The second parameter is a length on the radius of 2, so pi / 3 is an angle of 30
       // degrees and leads to (sqrt(3), 1).
       const double arc = kPi / 2;
       return objects.Add(Type::Rolled, {},
                          Wholes({1}) + Knots(5, 0, 10) +
                              Doubles({2, 0, 0, 0, 2, 0, 0, 0, 0, arc, 2, 0, 10, 0, 2, 10, 0, 0, 10, arc,  //
                                       0, 0, 1, 0, 0, 1, 0, 0, 1, 0,   0, 0, 1,  0, 0, 1,  0, 0, 1,  0}) +
                              Doubles(std::vector<double>(20)) + Doubles({0, 10, 0, kPi}));
     },
     4,
     kPi / 3,
     {std::sqrt(3), 1, 4}},
    {"spline",
     [](Objects& objects) {
       // A quarter of a cylinder. Poles are listed with the second parameter running fastest, and
       // the weights follow in the same order, so kHalf comes twice for the middle pair.
       return objects.Add(Type::Spline, {},
                          Knots(2, 0, 1) + Knots(1, 0, 10) + Wholes({1}) +
                              Doubles({2, 0, 0, 2, 0, 10, 2, 2, 0, 2, 2, 10, 0, 2, 0, 0, 2, 10}) +
                              Doubles({1, 1, kHalf, kHalf, 1, 1}));
     },
     0.5,
     3,
     {2 * kHalf, 2 * kHalf, 3}},
    {"ruled",
     [](Objects& objects) {
       // The last two numbers, 1 and 3, are the second parameters of the two borders, which lie at
       // y = 0 and y = 1. So y is (v - 1) / 2, and -4 leads to -2.5, beyond the first border.
       return objects.Add(Type::Ruled, {},
                          Wholes({1}) + Knots(5, 0, 10) +
                              Doubles({0, 0, 0, 0, 1, 0, 10, 0, 0, 10, 1, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0}) +
                              Doubles(std::vector<double>(12)) + Doubles({0, 10, -5, 1, 1, 3}));
     },
     3,
     -4,
     {3, -2.5, 0}},
    {"stretched",
     [](Objects& objects) {
       // The last twelve numbers are a matrix that doubles x, and a shift by 7 along z. The
       // sphere's point (2, 0, 0) therefore goes to (4, 0, 7).
       return objects.Add(
           Type::Stretched, {Sphere(objects)},
           Doubles({0, -3, 12, 3}) + Wholes({1, 1, 1, 1}) + Doubles({2, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 7}));
     },
     0,
     0,
     {4, 0, 7}},
    {"rounding",
     [](Objects& objects) {
       // It has no numbers of its own. The expected point is that of the cylinder, so its
       // parameters are those of the surface named first.
       return objects.Add(Type::Rounding, {Cylinder(objects), Plane(objects)}, "");
     },
     kPi,
     3,
     {0, 2, 3}},
};

TEST(CatiaSurfacesTest, TheirParametersLeadToPoints) {
  for (const SurfaceCase& one : kSurfaces) {
    SCOPED_TRACE(one.name);
    Objects made;
    const uint32_t number = one.make(made);
    const ModellerObjects objects(made.bytes());
    ModellerGeometry geometry(objects);
    const MeasuredSurface& surface = geometry.SurfaceAt(number);
    // At takes the parameters as the file means them, which need not be those of the Geom_Surface
    // inside.
    EXPECT_LT((surface.At(one.u, one.v).point - one.point).Modulus(), 2e-5);
    // Goes the other way: the foot of the point has to lie at the point itself, whatever
    // parameters the Geom_Surface uses.
    const gp_Pnt2d foot = FlatSurface(surface.surface).Foot(one.point, nullptr);
    EXPECT_LT(surface.surface->Value(foot.X(), foot.Y()).Distance(one.point), 2e-5);
  }
}

struct CurveCase {
  const char* name;
  Type type;
  std::string content;
  // These may fall: the line upwards goes from 8 to 3, and its start is still the point at 8.
  double from, to;
  gp_XYZ start, end;  // on a cylinder with a radius of 2
};
// On this cylinder the first coordinate is a length, so pi is a quarter turn. The circle has its
// centre at (0, 5) and a radius of pi: it starts at (pi, 5), which is (0, 2, 5) in space, and
// after a quarter is at (0, 5 + pi), which is (2, 0, 5 + pi). The second ellipse is turned by 90
// degrees, so its first radius of 1 points upwards to (0, 6) and its second one leads on to (-pi,
// 5).
const CurveCase kCurves[] = {
    {"line",
     Type::LineOnSurface,
     Wholes({0}) + Doubles({0, 1, kHalf, kHalf, 0, 20}),
     0,
     kPi / kHalf,
     {2, 0, 1},
     {0, 2, 1 + kPi}},
    {"line upwards", Type::LineOnSurface, Wholes({1}) + Doubles({kPi, 0, 10}), 8, 3, {0, 2, 8}, {0, 2, 3}},
    {"circle",
     Type::CircleOnSurface,
     Doubles({0, 5}) + Wholes({1, 1}) + Doubles({kPi, 0, 2 * kPi* kPi}),
     0,
     kPi* kPi / 2,
     {0, 2, 5},
     {2, 0, 5 + kPi}},
    {"ellipse",
     Type::EllipseOnSurface,
     Doubles({0, 5}) + Wholes({1, 1}) + Doubles({kPi, 1, 0, 0, 30}),
     0,
     std::hypot(kPi, 1) * kPi / 2,
     {0, 2, 5},
     {2, 0, 6}},
    {"ellipse whose second radius is the longer one",
     Type::EllipseOnSurface,
     Doubles({0, 5}) + Wholes({1, 1}) + Doubles({1, kPi, kPi / 2, 0, 30}),
     0,
     std::hypot(kPi, 1) * kPi / 2,
     {2, 0, 6},
     {0, -2, 5}},
    {"told by points",
     Type::BentOnSurface,
     Knots(5, 0, 4) + Wholes({2, 1}) + Doubles({0, kPi, 1, 5, kPi / 4, kPi / 4, 1, 1}) + "\1" + Doubles({0, 0, 0, 0}) +
         Doubles({0, 4}),
     0,
     4,
     {2, 0, 1},
     {0, 2, 5}},
    {"spline",
     Type::SplineOnSurface,
     Wholes({0}) + Knots(1, 0, 4) + Doubles({0, 1, kPi, 5}),
     0,
     4,
     {2, 0, 1},
     {0, 2, 5}},
};

TEST(CatiaSurfacesTest, CurvesRunOnThem) {
  for (const CurveCase& one : kCurves) {
    SCOPED_TRACE(one.name);
    Objects made;
    const uint32_t surface = Cylinder(made), trace = made.Add(one.type, {surface}, one.content);
    // The points refer to both this and the trace, so it has to be added between the trace and
    // them.
    const uint32_t curve = made.Add(Type::EdgeCurve, {trace}, "");
    const auto point = [&](double parameter) {
      return made.Add(Type::PointOnCurve, {curve, trace}, "\x81" + BytesOf(parameter) + Wholes({1}));
    };
    const uint32_t from = point(one.from), to = point(one.to);
    const ModellerObjects objects(made.bytes());
    const EdgeCurve edge = ModellerGeometry(objects).CurveBetween(from, to);
    // An edge's range has to rise even where the points are given against the curve's own
    // direction.
    EXPECT_LT(edge.first, edge.last);
    EXPECT_LT(edge.curve->Value(edge.first).Distance(one.start), 2e-5);
    EXPECT_LT(edge.curve->Value(edge.last).Distance(one.end), 2e-5);
    const gp_Pnt middle = edge.curve->Value((edge.first + edge.last) / 2);
    // Shows that the curve bends with the cylinder. A straight chord over a quarter turn would
    // have the right ends too, but its middle would be only 1.41 from the axis.
    EXPECT_NEAR(std::hypot(middle.X(), middle.Y()), 2, 2e-5);
  }
}

// The newest form refers to objects by how far back they are, and leaves out what follows from others.
class PackedObjects {
 public:
  uint32_t Add(Type type, const std::string& content) {
    bytes_ += BytesOf("\xA5\3"s, type, static_cast<uint32_t>(content.size()), "\5"s, content);
    // The number isn't written; it is counted here so that a test can ask for the object.
    return ++last_;
  }
  // A curve on the surface before it, from its beginning to its end.
  EdgeCurve Curve(Type type, const std::string& content) {
    // The byte 5 is 4 * 1 + 1, one object back, so the surface has to be the last object added
    // before this call.
    Add(type, "\5" + content);
    Add(Type::EdgeCurve, "\x81\5\1\3");
    // The first point finds the curve one back (5) and the trace two back (9). For the second
    // point the first lies between, so these become 9 and 13. Instead of a parameter, 0x88 stands
    // for the beginning and 0x84 for the end.
    const uint32_t from = Add(Type::PointOnCurve, "\x82\5\x09\x88"), to = Add(Type::PointOnCurve, "\x82\x09\x0D\x84");
    const ModellerObjects objects(bytes_);
    return ModellerGeometry(objects).CurveBetween(from, to);
  }
  std::pair<gp_Pnt, gp_Pnt> EndsOf(const std::string& line) {
    const EdgeCurve edge = Curve(Type::LineOnSurface, line);
    return {edge.curve->Value(edge.first), edge.curve->Value(edge.last)};
  }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
  uint32_t last_ = 0;
};

// A quarter of a cylinder, and one of a circle on a plane.
TEST(CatiaSurfacesTest, WeightsArePacked) {
  const std::string row = BytesOf(uint16_t{1}, 1., kHalf);
  // The same six weights three times, 1, kHalf, 1 in each of two rows: written out, and in two
  // packed ways that hold each distinct value just once. All have to lead to the same point.
  for (const std::string& weights : {Doubles({1, kHalf, 1, 1, kHalf, 1}), "\1" + row + "\2",
                                     "\5" + BytesOf(uint16_t{1}, uint16_t{0}, 1., kHalf) + "\2"}) {
    PackedObjects made;
    const uint32_t number =
        made.Add(Type::Spline, Wholes({1, 2}) + "\x0C" + Doubles({0, 10}) + Wholes({2, 2}) + "\x0C" + Doubles({0, 1}) +
                                   Wholes({1}) + Doubles({2, 0, 0, 2, 2, 0, 0, 2, 0, 2, 0, 10, 2, 2, 10, 0, 2, 10}) +
                                   weights + Wholes({1, 1, 1, 1}) + Doubles({0, 10, 0, 1}));
    const ModellerObjects objects(made.bytes());
    ModellerGeometry geometry(objects);
    EXPECT_LT((geometry.SurfaceAt(number).At(5, 0.5).point - gp_XYZ(2 * kHalf, 2 * kHalf, 5)).Modulus(), 1e-9);
  }
  // A flat square whose parameters equal x and y, so that the arc below can be checked directly in
  // space.
  PackedObjects plane;
  plane.Add(Type::Spline, Wholes({1, 2}) + "\x0C" + Doubles({0, 4}) + Wholes({1, 2}) + "\x0C" + Doubles({0, 4}) +
                              Wholes({0}) + Doubles({0, 0, 0, 0, 4, 0, 4, 0, 0, 4, 4, 0}) + Wholes({1, 1, 1, 1}) +
                              Doubles({0, 4, 0, 4}));
  const EdgeCurve arc =
      plane.Curve(Type::SplineOnSurface, "\x1F" + Doubles({1}) + Wholes({2, 2}) + "\x0C" + Doubles({0, 1}) +
                                             Doubles({2, 0, 2, 2, 0, 2}) + Doubles({1, kHalf, 1}));
  // The weights put the middle at a distance of 2. Were they lost, it would be at (1.5, 1.5), 2.12
  // away.
  EXPECT_NEAR(arc.curve->Value((arc.first + arc.last) / 2).Distance(gp::Origin()), 2, 1e-5);
}

// As wings have them: the profile is closed, with a corner behind, where the seam is.
TEST(CatiaSurfacesTest, ClosedProfilesMayHaveACorner) {
  Objects made;
  // The first and the last pole coincide but the curve leaves and arrives in different directions,
  // which makes the corner.
  const uint32_t profile = made.Add(Type::SplineInSpace, {},
                                    Knots(3, 0, 1) + Wholes({0}) + Doubles({0, 0, 0, 800, 5, 0, 800, -20, 0, 0, 0, 0}));
  const uint32_t number = made.Add(Type::Extrusion, {profile}, Doubles({0, 0, 1, 0, 5}));
  const ModellerObjects objects(made.bytes());
  const Handle(Geom_Surface) wing = ModellerGeometry(objects).SurfaceAt(number).surface;
  const auto at = [&](double u, double v) { return MakeVertex(wing->Value(u, v)); };
  const TopoDS_Vertex behind[] = {at(0, 0), at(0, 5)}, before[] = {at(0.5, 0), at(0.5, 5)};
  // Each border is split at 0.5, so that its edges have two different ends although the profile is
  // closed.
  const auto half = [&](int i, bool is_second) {
    return is_second ? MakeEdge(wing->VIso(5 * i), 0.5, 1, before[i], behind[i])
                     : MakeEdge(wing->VIso(5 * i), 0, 0.5, behind[i], before[i]);
  };
  const TopoDS_Edge seam = MakeEdge(new Geom_Line(gp::Origin(), gp::DZ()), 0, 5, behind[0], behind[1]);
  const auto back = [](const TopoDS_Edge& edge) { return TopoDS::Edge(edge.Reversed()); };
  RawLoop border;
  // Once around: out and home along the lower border, up the seam, out and home along the upper
  // border in reverse, and down the seam. The seam occurs twice, in opposite directions.
  border.edges = {half(0, false), half(0, true), seam, back(half(1, true)), back(half(1, false)), back(seam)};
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  BRep_Builder().Add(shell, FaceMaker().Make(wing, {border}, true));
  GProp_GProps area;
  BRepGProp::SurfaceProperties(Finished({shell}, 1e-3), area);
  // The profile reaches x = 600 at its middle and returns, so it is about 1200 long, and 5 wide.
  // The sign of the area depends on the orientation, hence the absolute value.
  EXPECT_NEAR(std::abs(area.Mass()), 6000, 100);
}

TEST(CatiaSurfacesTest, LinesEndWhereTheUsedPartOfTheirSurfaceDoes) {
  PackedObjects spline;
  std::vector<double> poles;
  for (const double u : {-5, 0, 10, 15})
    for (const double v : {0, 4}) poles.insert(poles.end(), {u, v, 0});
  // The knots go from -5 to 15, but the used part only from 0 to 10. The line tells no ends
  // itself; taken from the whole surface they would be at x = -5 and x = 15.
  spline.Add(Type::Spline, Wholes({1, 4}) + "\x08" + Wholes({1}) + Doubles({-5, 0, 10, 15}) + Wholes({1, 2}) + "\x0C" +
                               Doubles({0, 4}) + Wholes({0}) + Doubles(poles) + Wholes({1, 2, 1, 1}) +
                               Doubles({0, 0, 0, 4}));
  const auto [from, to] = spline.EndsOf("\x1E");
  EXPECT_LT(from.Distance({0, 0, 0}), 1e-6);
  EXPECT_LT(to.Distance({10, 0, 0}), 1e-6);
}

TEST(CatiaSurfacesTest, LinesOfWallsEndWhereTheseBegin) {
  PackedObjects wall;
  // The borders have the second parameters 0 and 1 and lie at y = 0 and y = 1, so here y equals
  // the parameter.
  wall.Add(Type::Ruled, Wholes({1, 5, 2}) + "\x0C" + Doubles({0, 10}) +
                            Doubles({0, 0, 0, 0, 1, 0, 10, 0, 0, 10, 1, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0}) +
                            Doubles(std::vector<double>(12)) + Doubles({0, 10, -5, 1, 0, 1}));
  wall.Add(Type::Wall, "\x81\5");
  // Only -4 is told. The other end follows from the wall and has to be at 0, its first border.
  const auto [from, to] = wall.EndsOf("\x19" + Doubles({-4}));
  EXPECT_LT(from.Distance({0, -4, 0}), 1e-6);
  EXPECT_LT(to.Distance({0, 0, 0}), 1e-6);
}

// Meshes are as fine as the box of a body tells.
TEST(CatiaSurfacesTest, TheyEndNearTheirFaces) {
  constexpr double kFar = 1e4;
  // The surface measures 20,000 mm each way, the face on it only 10 mm.
  const Handle(Geom_Surface) spline =
      MakeSurface({1, 1}, {{-kFar, -kFar, 0}, {-kFar, kFar, 0}, {kFar, -kFar, 0}, {kFar, kFar, 0}}, {}, 2,
                  {{-kFar, kFar}, {2, 2}}, {{-kFar, kFar}, {2, 2}});
  const gp_Pnt corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  std::vector<TopoDS_Vertex> vertices;
  for (const gp_Pnt& corner : corners) vertices.push_back(MakeVertex(corner));
  RawLoop border;
  for (int i = 0; i < 4; ++i) {
    const int next = (i + 1) % 4;
    border.edges.push_back(
        MakeEdge(new Geom_Line(corners[i], gp_Vec(corners[i], corners[next])), vertices[i], vertices[next]));
  }
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  BRep_Builder().Add(shell, FaceMaker().Make(spline, {border}, true));
  // The face's own diagonal is 14.1; a box around the whole surface would have one of about
  // 28,000.
  EXPECT_LT(RoughBoxOf(*FromShape(Finished({shell}, 1e-3)))->Diagonal(), 20);
}

}  // namespace
}  // namespace kvn::kernel
