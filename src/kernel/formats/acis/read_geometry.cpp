/*
 * Makes OCCT curves and surfaces from records and from the definitions nested in them, with
 * lengths scaled on the way. ReadCurve and ReadSurface choose by kind, and definitions call them
 * again for what they are made from, within the depth that Visit allows. Values is a cursor that
 * all readers share, so each has to take its tokens in the order of the file and leave the cursor
 * where the next one begins. A surface also carries whether its normal agrees with the file, and
 * how parameters of the file map to its own.
 */
#include "kernel/formats/acis/read_geometry.h"

#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "kernel/bodies/body_maker.h"
#include "kernel/geometry/occt_surface.h"

namespace kvn::kernel::acis {
namespace {

// The matrix is given by columns: our u is uu * u + uv * v of the file, and our v is vu * u + vv *
// v. ParameterMap(0, 1, 1, 0) swaps them, so that (2, 5) becomes (5, 2).
gp_GTrsf2d ParameterMap(double uu, double uv, double vu, double vv) {
  return {gp_Mat2d(gp_XY(uu, vu), gp_XY(uv, vv)), gp_XY(0, 0)};
}

// Any direction will do where the file has none.
gp_Ax3 Axes(const gp_XYZ& origin, const gp_XYZ& z, const gp_XYZ& x) {
  const gp_Dir axis(z);
  // OCCT can't build axes from an x that is zero or parallel to z. Both give a cross product of no
  // length, and OCCT then picks an x itself.
  return x.Crossed(axis.XYZ()).Modulus() > 1e-9 ? gp_Ax3(origin, axis, x) : gp_Ax3(origin, axis);
}

// Turns "cone-surface" into "cone". A type without a hyphen stays whole, since substr takes npos
// as the rest.
std::string_view KindOf(std::string_view type) { return type.substr(0, type.find('-')); }

}  // namespace

// Definitions within definitions: ends cycles and endless nesting.
class Geometry::Visit {
 public:
  explicit Visit(Geometry& geometry) : geometry_(geometry) {
    constexpr int kDeepest = 40;
    // A destructor doesn't run when its constructor throws, so the depth is taken back here.
    // Otherwise each failure would leave less room for later definitions.
    if (++geometry_.depth_ > kDeepest) --geometry_.depth_, throw Unreadable{"nested too deep"};
  }
  ~Visit() { --geometry_.depth_; }
  Visit(const Visit&) = delete;

 private:
  Geometry& geometry_;
};

gp_Pnt Geometry::Point(int record) const {
  if (file_.TypeOf(record) != "point") throw Unreadable{"point expected"};
  Values values = file_.Open(record);
  return Place(values);
}

Handle(Geom_Curve) Geometry::Curve(int record) {
  const std::string_view type = file_.TypeOf(record);
  if (!type.ends_with("-curve")) throw Unreadable{"curve expected"};
  Values values = file_.Open(record);
  // The range is dropped here: the vertices of the edge limit the curve.
  return ReadCurve(KindOf(type), values).curve;
}

SurfaceInFile Geometry::Surface(int record) {
  const std::string_view type = file_.TypeOf(record);
  if (!type.ends_with("-surface")) throw Unreadable{"surface expected"};
  Values values = file_.Open(record);
  return ReadSurface(KindOf(type), values);
}

// What follows the name; nothing for those that are called otherwise, and for what no definition tells.
std::optional<Values> Geometry::DefinitionOf(int record, std::string_view name) const {
  const std::string_view kind = KindOf(file_.TypeOf(record));
  if (kind != "spline" && kind != "intcurve") return {};
  Values values = file_.Open(record);
  values.Pass(2);  // its sense, and the bracket
  std::string_view found = values.Word();
  // A reference has only a number, so the cursor changes to the definition it stands for, and the
  // name is read there.
  if (found == "ref") values = file_.Definition(values.Whole()), found = values.Word();
  return found == name ? std::optional(values) : std::nullopt;
}

std::optional<Helix> Geometry::HelixOf(int curve) const {
  std::optional<Values> values = DefinitionOf(curve, "helix_int_cur");
  if (!values) return {};
  while (values->Ahead() && values->Ahead()->type == Token::Number) values->Pass();
  return ReadHelix(*values);
}

// Nothing where it is infinite, and in the oldest files. Some leave out the last ones.
std::optional<double> Geometry::Bound(Values& values) const {
  constexpr int kSince = 106;
  // Only after "F" does a number follow. Any other word stands alone and is used up by the test.
  if (file_.version() < kSince || !values.Ahead() || !values.Is("F")) return {};
  return values.Number();
}

CurveInFile Geometry::ReadCurve(std::string_view kind, Values& values) {
  const Visit visit(*this);
  CurveInFile result;
  double parameter = 1;  // how much of ours is one of the file
  if (kind == "straight") {
    const gp_XYZ origin = Place(values), direction = values.Triple();
    result.curve = new Geom_Line(origin, direction);
    // A line in OCCT counts by length, the file by multiples of its direction. With a direction of
    // length 2 and a scale of 10, the parameter 3 becomes 60.
    parameter = direction.Modulus() * scale_;
  } else if (kind == "ellipse") {
    const gp_XYZ center = Place(values), normal = values.Triple(), major = Place(values);
    const double ratio = std::abs(values.Number()), radius = major.Modulus();
    // OCCT wants the longer radius first. With a radius of 2 and a ratio of 1.5 the radii are 3
    // and 2, and the x axis turns by a quarter to where the longer one lies.
    if (std::abs(ratio - 1) < 1e-12) result.curve = new Geom_Circle(gp_Ax2(center, normal, major), radius);
    else if (ratio < 1) result.curve = new Geom_Ellipse(gp_Ax2(center, normal, major), radius, radius * ratio);
    else result.curve = new Geom_Ellipse(gp_Ax2(center, normal, normal.Crossed(major)), radius * ratio, radius);
  } else if (kind == "intcurve") {
    const bool is_reversed = values.Is("reversed");
    values.Pass();  // the bracket
    const size_t begin = values.position();
    result.curve = DefinedCurve(values);
    // DefinedCurve may stop anywhere inside the definition. Going back to the bracket and passing
    // the whole block puts the cursor right behind it.
    values.GoTo(begin - 1);
    values.PassBlock();
    if (is_reversed) result.curve = result.curve->Reversed();
  } else if (kind == "degenerate_curve") {
    values.Pass(3);
  } else if (kind == "null_curve") {
    return {};
  } else {
    throw Unreadable{"curve: " + std::string(kind)};
  }
  // Also read where the range goes unused, so that the cursor ends behind the curve.
  const std::optional<double> from = Bound(values), to = Bound(values);
  if (from && to && kind != "intcurve") result.range = Interval{*from * parameter, *to * parameter};
  return result;
}

SurfaceInFile Geometry::ReadSurface(std::string_view kind, Values& values) {
  const Visit visit(*this);
  SurfaceInFile result;
  if (kind == "plane") {
    result = Plane(values);
  } else if (kind == "cone") {
    result = Cone(values);
  } else if (kind == "sphere") {
    result = Sphere(values);
  } else if (kind == "torus") {
    result = Torus(values);
  } else if (kind == "spline") {
    const bool is_reversed = values.Is("reversed");
    values.Pass();  // the bracket
    const size_t begin = values.position();
    result = DefinedSurface(values);
    values.GoTo(begin - 1);
    values.PassBlock();
    // Reversing changes whatever the definition says: a surface that doesn't follow the normal
    // does so once it is reversed.
    result.follows_normal ^= is_reversed;
  } else if (kind == "null_surface") {
    return {};
  } else {
    throw Unreadable{"surface: " + std::string(kind)};
  }
  // Ranges of the surface, which nothing here uses; they are read only to get past them.
  for (int i = 0; i < 4; ++i) Bound(values);
  return result;
}

SurfaceInFile Geometry::Plane(Values& values) const {
  const gp_XYZ origin = Place(values), normal = values.Triple(), along = values.Triple();
  // The length of the direction is the step of the parameters. With a length of 2 and a scale of
  // 10, (1, 1) of the file lies at (20, 20), or at (20, -20) with "reverse_v".
  const double u = along.Modulus() * scale_, v = values.Is("reverse_v") ? -u : u;
  return {new Geom_Plane(Axes(origin, normal, along)), true, ParameterMap(u, 0, 0, v)};
}

SurfaceInFile Geometry::Sphere(Values& values) const {
  const gp_XYZ center = Place(values);
  const double radius = values.Number() * scale_;
  const gp_XYZ origin = values.Triple(), pole = values.Triple();
  const gp_Ax3 axes = pole.Modulus() > 0 ? Axes(center, pole, origin) : gp_Ax3(center, gp::DZ());
  // A negative radius means that the normal points inwards. OCCT takes only the size, and the sign
  // goes into follows_normal. The file has the angle towards the pole first and the one around it
  // second, hence the swap.
  return {new Geom_SphericalSurface(axes, std::abs(radius)), radius > 0,
          ParameterMap(0, values.Is("reverse_v") ? -1 : 1, 1, 0)};
}

// Of one without a hole only the apple or the core within it is meant. In the file the normals of both point outwards;
// those of the surface made point inwards along the core.
SurfaceInFile Geometry::Torus(Values& values) const {
  const gp_XYZ center = Place(values), normal = values.Triple();
  const double major = values.Number() * scale_, minor = values.Number() * scale_;
  const gp_XYZ origin = values.Triple();
  const Handle(Geom_Surface) torus =
      new Geom_ToroidalSurface(Axes(center, normal, origin), std::abs(major), std::abs(minor));
  // The angle around the tube tells the part to keep: half a turn is the side next to the axis, 0
  // the outer one.
  const Interval used = major < 0 ? Interval{M_PI, M_PI} : Interval{0, 0};
  // Behind the axis, where the core is, the normal of ours points inwards.
  const bool follows_normal = (minor > 0) != (major < 0);
  return {WithoutTwin(torus, used), follows_normal, ParameterMap(0, values.Is("reverse_v") ? -1 : 1, 1, 0)};
}

// How far the model reaches from the origin.
double Geometry::Reach() {
  // Worked out once, at the first elliptic cone, by going through all points of the file. It is at
  // least 1, so 0 can stand for not yet known.
  if (reach_ > 0) return reach_;
  reach_ = 1;
  for (int record = 0; record < file_.Count(); ++record)
    if (file_.TypeOf(record) == "point") reach_ = std::max(reach_, Point(record).XYZ().Modulus());
  return reach_;
}

// Also cylinders, whose sides are parallel, and planes, where they are level.
SurfaceInFile Geometry::Cone(Values& values) {
  const gp_XYZ center = Place(values), normal = values.Triple(), major = Place(values);
  const double ratio = std::abs(values.Number()), radius = major.Modulus();
  // The range of the base ellipse, which stands between its ratio and the angle.
  Bound(values), Bound(values);
  double sine = values.Number(), cosine = values.Number();
  const bool is_convex = cosine >= 0;
  // Turning both signs keeps the slope and makes the cosine positive. A sine of 0.6 with a cosine
  // of -0.8 becomes -0.6 and 0.8, and is_convex keeps what was lost.
  if (!is_convex) sine = -sine, cosine = -cosine;
  constexpr int kOwnScale = 400;
  // From this version on the step along the side is a number of its own; before that it is the
  // radius. The test of the token keeps a missing one from being read.
  const bool has_scale = file_.version() >= kOwnScale && values.Ahead() && values.Ahead()->type == Token::Number;
  double along = has_scale ? values.Number() * scale_ : radius;
  if (values.Is("reversed")) along = -along;

  const gp_Ax3 axes(center, normal, major);
  constexpr double kParallel = 1e-10;
  // With hardly any cosine the sides lie level, and the cone is a plane through the center. The
  // sign of the sine tells on which side its normal is.
  if (cosine < kParallel)
    return {new Geom_Plane(center, gp_Dir(normal * (sine > 0 ? -1 : 1))), is_convex, ParameterMap(1, 0, 0, 1)};
  if (std::abs(sine) < kParallel) {
    // The file counts along the axis first and around it second. With a step of 5, (2, 1.5) of the
    // file is the angle 1.5 at the height 10.
    const gp_GTrsf2d parameters = ParameterMap(0, 1, along, 0);
    if (std::abs(ratio - 1) < 1e-9) return {new Geom_CylindricalSurface(axes, radius), is_convex, parameters};
    const bool is_long = ratio <= 1;
    // As with ellipses, the longer radius has to come first, so the axes turn by a quarter where
    // the ratio is above 1.
    const gp_Ax2 across(center, normal, is_long ? major : normal.Crossed(major));
    const Handle(Geom_Curve) ellipse =
        new Geom_Ellipse(across, radius * std::max(ratio, 1.), radius * std::min(ratio, 1.));
    return {new Geom_SurfaceOfLinearExtrusion(ellipse, normal), is_convex, parameters};
  }
  // The other way round the angle is positive.
  const double way = sine > 0 ? 1 : -1;
  // Turning the axis over makes the angle around it run backwards as well. That is why way stands
  // in both entries of the map below.
  const gp_Ax3 widening(center, normal * way, major);
  const Handle(Geom_Surface) cone = new Geom_ConicalSurface(widening, std::atan2(std::abs(sine), cosine), radius);
  if (std::abs(ratio - 1) < 1e-9) return {cone, is_convex, ParameterMap(0, way, along * way, 0)};
  return {EllipticCone(cone, major.Crossed(normal), ratio, Reach()), is_convex, ParameterMap(0, way, along * way, 0)};
}

// --- splines

namespace {

// Their end knots count once less than elsewhere, but not in all files.
Knots ReadKnots(Values& values, size_t count, int degree) {
  if (count < 2) throw Unreadable{"knots"};
  Knots knots;
  for (size_t i = 0; i < count; ++i) {
    knots.values.push_back(values.Number());
    const int more = i == 0 || i + 1 == count ? 1 : 0;
    // With degree 3 an end knot stored as 3 becomes 4. Files that already write 4 would get 5,
    // which the upper limit brings back to 4. Inner knots keep their count, but at least 1.
    knots.multiplicities.push_back(std::clamp(values.Whole() + more, 1, degree + 1));
  }
  return knots;
}

// The poles are the sum of the multiplicities less the degree and 1: degree 3 with 4, 1 and 4
// gives 9 - 3 - 1 = 5. The least sum leaves degree + 1 poles, the fewest that a spline can have.
size_t PolesOf(const Knots& knots, int degree) {
  const int64_t sum = std::accumulate(knots.multiplicities.begin(), knots.multiplicities.end(), int64_t{0});
  if (sum < 2 * degree + 2) throw Unreadable{"knots"};
  return static_cast<size_t>(sum - degree - 1);
}

int ReadDegree(Values& values) {
  const int degree = values.Whole();
  if (degree < 1 || degree > Geom_BSplineCurve::MaxDegree()) throw Unreadable{"degree"};
  return degree;
}

// Null for none.
template <class Pole>
Handle(Geom_Curve) ReadSpline(Values& values, const Pole& pole) {
  // The callback reads each pole from the same cursor, which lets curves in space and in
  // parameters share this code. A weight stands right behind its pole.
  const std::string_view form = values.Word();
  if (form == "nullbs") return nullptr;
  if (form != "nubs" && form != "nurbs") throw Unreadable{"spline expected"};
  const int degree = ReadDegree(values);
  values.Pass();  // whether it closes
  const Knots knots = ReadKnots(values, values.Count(2), degree);
  std::vector<gp_Pnt> poles;
  std::vector<double> weights;
  for (size_t count = PolesOf(knots, degree); count > 0; --count) {
    poles.push_back(pole());
    if (form == "nurbs") weights.push_back(values.Number());
  }
  return MakeCurve(degree, poles, weights, knots);
}

// Numbers of versions and definitions may stand before it.
enum class Approximation { Whole, Summary, None };
Approximation ReadApproximation(Values& values) {
  while (values.Ahead() && values.Ahead()->type == Token::Number) values.Pass();
  const Token* const token = values.Ahead();
  // Some files leave out the word for the kind of approximation and begin at once with "nubs",
  // "nurbs" or "nullbs". The token isn't used up, since ReadSpline needs it.
  if (!token || (token->type == Token::Word && (token->text.starts_with("nu")))) return Approximation::Whole;
  const int choice = values.Choice({"full", "summary", "none", "historical"});
  // Only the first two words have a meaning of their own here; "none" and "historical" both lead
  // to None.
  return choice == 0 ? Approximation::Whole : choice == 1 ? Approximation::Summary : Approximation::None;
}

bool IsAny(const Token& token, std::initializer_list<std::string_view> words) {
  return token.type == Token::Word && std::ranges::find(words, token.text) != words.end();
}
bool IsSurface(const Token& token) {
  return IsAny(token, {"null_surface", "plane", "cone", "sphere", "torus", "spline"});
}
bool IsCurve(const Token& token) {
  return IsAny(token, {"null_curve", "straight", "ellipse", "intcurve", "degenerate_curve"});
}

// A trimmed curve is of its own type in OCCT, so asking whether it is a line needs the curve
// beneath.
Handle(Geom_Curve) Untrimmed(const Handle(Geom_Curve)& curve) {
  const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(curve);
  return trimmed.IsNull() ? curve : trimmed->BasisCurve();
}

}  // namespace

Handle(Geom_Curve) Geometry::SplineCurve(Values& values) const {
  return ReadSpline(values, [&] { return gp_Pnt(Place(values)); });
}

Handle(Geom_Curve) Geometry::FlatSpline(Values& values) const {
  return ReadSpline(values, [&] {
    // Taken in a statement of its own, because C++ doesn't fix the order in which arguments are
    // evaluated. These are parameters and not lengths, so they aren't scaled here.
    const double u = values.Number();
    return gp_Pnt(u, values.Number(), 0);
  });
}

// The curve itself or an approximation stands first, whatever made it.
Handle(Geom_Curve) Geometry::DefinedCurve(Values& values) {
  const Visit visit(*this);
  const std::string_view name = values.Word();
  if (name == "ref") {
    const int number = values.Whole();
    if (const auto known = curves_.find(number); known != curves_.end()) return known->second;
    Values definition = file_.Definition(number);
    // The right side runs first, so a failure leaves no empty entry behind. A definition that
    // refers to itself isn't found either, and goes on until Visit ends it.
    return curves_[number] = DefinedCurve(definition);
  }
  if (name == "helix_int_cur") {
    while (values.Ahead() && values.Ahead()->type == Token::Number) values.Pass();
    return CurveAlong(ReadHelix(values));
  }
  // An approximation may be announced and still be "nullbs". The curve is then made from the
  // surfaces, as for a summary or none.
  if (ReadApproximation(values) == Approximation::Whole)
    if (const Handle(Geom_Curve) curve = SplineCurve(values); !curve.IsNull()) return curve;
  try {
    return CurveOnSurfaces(values);
  } catch (const Unreadable& damage) {
    throw Unreadable{"curve: " + std::string(name) + " (" + damage.why + ")"};
  }
}

Helix Geometry::ReadHelix(Values& values) const {
  Helix helix;
  helix.from = Bound(values).value_or(0);
  helix.to = Bound(values).value_or(0);
  // Center, radii and rise are lengths and get the scale. Growth is a ratio and the axis a
  // direction, so both are read as they stand.
  for (gp_XYZ* const part : {&helix.center, &helix.major, &helix.minor, &helix.rise}) *part = Place(values);
  helix.growth = values.Number();
  helix.axis = values.Triple();
  return helix;
}

// Two surfaces and a curve in the parameters of each follow the approximation, where there is none.
Handle(Geom_Curve) Geometry::CurveOnSurfaces(Values& values) {
  while (values.Ahead() && !IsSurface(*values.Ahead())) values.Pass();
  SurfaceInFile surfaces[2];
  // Both surfaces stand before both curves, so they have to be read first, even if the first pair
  // is enough.
  for (SurfaceInFile& surface : surfaces) surface = ReadSurface(values);
  for (const SurfaceInFile& on : surfaces) {
    const auto spline = Handle(Geom_BSplineCurve)::DownCast(FlatSpline(values));
    // The curve has been read by now, so skipping this pair leaves the cursor at the curve of the
    // other surface.
    if (spline.IsNull() || on.surface.IsNull()) continue;
    for (int i = 1; i <= spline->NbPoles(); ++i) {
      gp_XY pole(spline->Pole(i).X(), spline->Pole(i).Y());
      // Mapping the poles maps the whole curve, because the map is linear. The curve then has the
      // parameters of the OCCT surface, which OnSurface works with.
      on.parameters.Transforms(pole);
      spline->SetPole(i, gp_Pnt(pole.X(), pole.Y(), 0));
    }
    try {
      return OnSurface(spline, spline->FirstParameter(), spline->LastParameter(), on.surface);
    } catch (const Unreadable&) {
      // The other surface may know it.
    }
  }
  throw Unreadable{"no approximation"};
}

Handle(Geom_Surface) Geometry::SplineSurface(Values& values) const {
  const bool is_rational = values.Word() == "nurbs";
  // Values in braces are evaluated from left to right, so u is read before v, as the file has
  // them; the counts below rely on it too.
  const int degree[] = {ReadDegree(values), ReadDegree(values)};
  values.Pass(is_rational ? 5 : 4);  // in which direction, and where it closes or shrinks to a point
  const size_t counts[] = {values.Count(2), values.Count(2)};
  const Knots u = ReadKnots(values, counts[0], degree[0]), v = ReadKnots(values, counts[1], degree[1]);
  const size_t rows = PolesOf(u, degree[0]), columns = PolesOf(v, degree[1]);
  std::vector<gp_XYZ> poles;
  std::vector<double> weights;
  for (size_t i = 0; i < columns; ++i)
    for (size_t k = 0; k < rows; ++k) {
      poles.push_back(Place(values));
      if (is_rational) weights.push_back(values.Number());
    }
  std::vector<gp_Pnt> turned;  // the file has them column by column
  std::vector<double> turned_weights;
  for (size_t k = 0; k < rows; ++k)
    for (size_t i = 0; i < columns; ++i) {
      // With 3 rows and 2 columns, the pole of row 1 and column 1 is read at 1 * 3 + 1 = 4 and
      // moves to 1 * 2 + 1 = 3. Weights move in the same way, or they would belong to other poles.
      turned.emplace_back(poles[i * rows + k]);
      if (is_rational) turned_weights.push_back(weights[i * rows + k]);
    }
  return MakeSurface(degree, turned, turned_weights, rows, u, v);
}

// Goes to the last spline surface of a definition: those before it are of the pieces that it was made from.
bool Geometry::FindSpline(Values& values) const {
  constexpr int kWordsSince = 150;
  std::optional<size_t> found;
  while (const Token* const token = values.Ahead()) {
    // A surface has its second degree two tokens behind the name, where a curve has a word about
    // closing. Files from before such words have numbers in both cases, so there only 1 or more
    // passes as a degree. If the third token exists, so does the second.
    const Token *const second = values.Ahead(2), *const third = values.Ahead(3);
    if (token->type == Token::Word && (token->text == "nubs" || token->text == "nurbs") && third &&
        second->type == Token::Number &&
        (third->type != Token::Number || (file_.version() < kWordsSince && second->number >= 1)))
      found = values.position();
    // Passes a nested definition as a whole, so splines inside brackets are not taken for the one
    // of this surface.
    values.PassBlock();
  }
  if (found) values.GoTo(*found);
  return found.has_value();
}

// With its ends, where the file has some.
Handle(Geom_Curve) Geometry::Piece(Values& values) {
  const auto [curve, range] = ReadCurve(values);
  if (curve.IsNull()) throw Unreadable{"curve missing"};
  // OCCT throws when both ends of a trimmed curve are equal. An empty or backward range therefore
  // leaves the curve whole.
  if (!range || !(range->min < range->max)) return curve;
  return new Geom_TrimmedCurve(curve, range->min, range->max);
}

// --- surfaces that are told by what made them

SurfaceInFile Geometry::Turned(Values& values) {
  const Handle(Geom_Curve) profile = Piece(values);
  const gp_XYZ origin = Place(values);
  const Handle(Geom_Surface) turned =
      new Geom_SurfaceOfRevolution(Periodic(profile), gp_Ax1(origin, gp_Dir(values.Triple())));
  // The file runs along the profile first, OCCT around the axis first. Swapping the two parameters
  // turns the normal over, hence the false.
  return {turned, false, ParameterMap(0, 1, 1, 0)};
}

SurfaceInFile Geometry::Sum(Values& values) {
  const Handle(Geom_Curve) first = Piece(values), second = Piece(values);
  const gp_XYZ offset = Place(values);
  // Puts a straight line second, so that the other curve has u. As with turned surfaces, the swap
  // changes both the normal and the map.
  if (Untrimmed(first)->IsKind(STANDARD_TYPE(Geom_Line)))
    return {SumOf(second, first, offset), false, ParameterMap(0, 1, 1, 0)};
  return {SumOf(first, second, offset)};
}

SurfaceInFile Geometry::Ruled(Values& values) {
  // Read ahead of the call, since the order of its arguments isn't fixed and the two curves could
  // change places.
  const Handle(Geom_Curve) first = Piece(values);
  return {RuledBetween(first, Piece(values))};
}

SurfaceInFile Geometry::Extruded(Values& values) {
  const Handle(Geom_Curve) profile = Piece(values);
  return {new Geom_SurfaceOfLinearExtrusion(Periodic(profile), gp_Dir(values.Triple()))};
}

SurfaceInFile Geometry::Pipe(Values& values) {
  const double radius = values.Number() * scale_;
  return {PipeAround(Piece(values), std::abs(radius)), radius > 0};
}

SurfaceInFile Geometry::Offset(Values& values) {
  const SurfaceInFile base = ReadSurface(values);
  const double distance = values.Number() * scale_;
  // The distance counts along the normal of the file. Where that of the base points the other way,
  // 2 becomes -2. The normal and parameters of the base hold for the offset surface too.
  return {new Geom_OffsetSurface(base.surface, base.follows_normal ? distance : -distance), base.follows_normal,
          base.parameters};
}

SurfaceInFile Geometry::PartOfAnother(Values& values) {
  // These four bounds cut a part out of the surface. They are passed over, and the whole surface
  // is returned.
  for (int i = 0; i < 4; ++i) Bound(values);
  return ReadSurface(values);
}

SurfaceInFile Geometry::Swept(Values& values) {
  if (!values.Ahead() || !IsCurve(*values.Ahead())) values.Pass();  // how the profile stands on its path
  // The profile stands before the path in the file, while SweptAlong takes the path first.
  const Handle(Geom_Curve) profile = Piece(values);
  return {SweptAlong(Piece(values), profile)};
}

SurfaceInFile Geometry::RollingBall(Values& values) {
  // The first two curves belong to the supports. At the third the loop breaks before PassBlock, so
  // the cursor still stands on the path. Curves within brackets are passed with their block and
  // don't count.
  for (int support = 0; support < 3; values.PassBlock()) {  // then comes the way of the ball's middle
    const Token* const token = values.Ahead();
    if (!token) throw Unreadable{"path missing"};
    if (IsCurve(*token) && ++support == 3) break;
  }
  const Handle(Geom_Curve) path = Piece(values);
  while (values.Ahead() && IsCurve(*values.Ahead())) ReadCurve(values);
  // Stands behind any further curves, which are read above only to get to it. Its sign tells the
  // side of the normal, as with Pipe.
  const double radius = values.Number() * scale_;
  return {PipeAround(path, std::abs(radius)), radius > 0};
}

SurfaceInFile Geometry::HelicalTube(Values& values) {
  for (int i = 0; i < 4; ++i) Bound(values);
  values.Pass();  // where the circle begins
  const Helix helix = ReadHelix(values);
  while (values.Ahead() && values.Ahead()->type != Token::Number) values.Pass();
  // The radius is the next number behind the helix, whatever words and blocks stand between. The
  // cross product of major and minor tells which way the helix turns: true where it points along
  // the axis, false where it points against it.
  return {TubeAlong(helix, values.Number() * scale_), helix.major.Crossed(helix.minor).Dot(helix.axis) > 0};
}

SurfaceInFile Geometry::Procedure(std::string_view name, Values& values) {
  struct Kind {
    std::string_view name, older;
    SurfaceInFile (Geometry::*read)(Values&);
    bool begins_with_number = false;  // else these tell versions and the like
  };
  // A new kind needs both of its names and a method that starts behind the leading numbers, unless
  // it is marked as beginning with one.
  static constexpr Kind kKinds[] = {
      {"rot_spl_sur", "rotsur", &Geometry::Turned},
      {"sum_spl_sur", "sumsur", &Geometry::Sum},
      {"rule_sur", "rulesur", &Geometry::Ruled},
      {"cyl_spl_sur", "cylsur", &Geometry::Extruded},
      {"pipe_spl_sur", "pipesur", &Geometry::Pipe, true},
      {"off_spl_sur", "offsur", &Geometry::Offset},
      {"sub_spl_sur", "subsur", &Geometry::PartOfAnother},
      {"sweep_spl_sur", "sweepsur", &Geometry::Swept},
      {"rb_blend_spl_sur", "rbblnsur", &Geometry::RollingBall},
      {"helix_spl_circ", "helix_spl_circ", &Geometry::HelicalTube},
  };
  const auto kind =
      std::ranges::find_if(kKinds, [&](const Kind& kind) { return name == kind.name || name == kind.older; });
  if (kind == std::end(kKinds)) throw Unreadable{"surface: " + std::string(name)};
  // A pipe begins with its radius, which would be lost if the numbers were skipped here.
  if (!kind->begins_with_number)
    while (values.Ahead() && values.Ahead()->type == Token::Number) values.Pass();
  return (this->*kind->read)(values);
}

SurfaceInFile Geometry::DefinedSurface(Values& values) {
  const Visit visit(*this);
  const std::string_view name = values.Word();
  if (name == "ref") {
    const int number = values.Whole();
    // The normal and the parameters are kept along with the surface. Callers get a copy, so
    // reversing theirs leaves the known one as it is.
    if (const auto known = surfaces_.find(number); known != surfaces_.end()) return known->second;
    Values definition = file_.Definition(number);
    return surfaces_[number] = DefinedSurface(definition);
  }
  const size_t begin = values.position();
  // A stored spline goes before the procedure that made it, and it is already in the parameters of
  // the file, so it needs no map.
  if (FindSpline(values)) return {SplineSurface(values)};
  // The search for a spline has run to the end of the definition, so the procedure has to start
  // again right behind its name.
  values.GoTo(begin);
  return Procedure(name, values);
}

}  // namespace kvn::kernel::acis
