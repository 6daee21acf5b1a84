/*
 * Turns single IGES entities into curves, surfaces, points and matrices, with coordinates still in
 * the file's unit. Curve and Surface open a Visit, which guards against loops and marks the entity
 * as used, then pick a reader by type and place the result. Curves are kept in curves_ for reuse,
 * surfaces are made anew. The readers take values strictly in the order of the file, so a value
 * that isn't needed still has to be read or passed. What can't be made throws Unreadable or an
 * exception of the geometry library.
 */
#include "kernel/formats/iges/iges_geometry.h"

#include <GeomFill.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Parabola.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <algorithm>
#include <cmath>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel {
namespace {

// The corners of a cubic in the form of Bezier, from its coefficients over a range.
void ToBezier(const gp_XYZ (&c)[4], double range, gp_XYZ (&poles)[4]) {
  // Scaling each coefficient by a power of the range makes the parameter run from 0 to 1.
  // Coefficients 1, 3, 3, 1 over a range of 1, which is (1 + t)^3, give the poles 1, 2, 4, 8; the
  // first and last are the ends of the piece.
  const gp_XYZ b = c[1] * range, q = c[2] * range * range, d = c[3] * range * range * range;
  poles[0] = c[0], poles[1] = c[0] + b / 3, poles[2] = c[0] + b * (2. / 3) + q / 3, poles[3] = c[0] + b + q + d;
}

// Threefold inner knots let cubic pieces share just their end poles, and fourfold outer ones make
// the curve begin and end in a pole. Three breaks give 4 + 3 + 4 = 11, as 7 poles of degree 3
// need. There must be at least one break.
Knots PieceKnots(const std::vector<double>& breaks) {
  Knots knots;
  knots.values = breaks;
  knots.multiplicities.assign(breaks.size(), 3);
  knots.multiplicities.front() = knots.multiplicities.back() = 4;
  return knots;
}

}  // namespace

// Lives as long as an entity is being read. The checks come before open_ and depth_ change,
// because a constructor that throws has no destructor run to undo them.
IgesGeometry::Visit::Visit(IgesGeometry& geometry, int entity) : geometry_(geometry), entity_(entity) {
  constexpr int kDeepest = 40;
  if (entity <= 0) throw Unreadable{"missing entity"};
  if (geometry.open_[entity]) throw Unreadable{"entity contains itself"};
  if (geometry.depth_ >= kDeepest) throw Unreadable{"nested too deep"};
  // The body being built isn't a part of itself. Marked here, it would look as if another body had
  // used it.
  if (entity != geometry.body_) geometry.used_[entity] = 1;
  geometry.open_[entity] = 1, ++geometry.depth_;
}

// --- places

gp_XYZ IgesGeometry::Triple(IgesValues& values) {
  // Three declarations in a row fix the order of reading, which arguments of a function call would
  // not.
  const double x = values.Number(), y = values.Number(), z = values.Number();
  return {x, y, z};
}

// No entity means the identity. The twelve numbers are three rows of four, with the translation
// last in each.
gp_Trsf IgesGeometry::Matrix(int entity) {
  gp_Trsf matrix;
  if (!entity) return matrix;
  const Visit visit(*this, entity);
  if (text_.At(entity).type != 124) throw Unreadable{"matrix expected"};
  IgesValues values = text_.Values(entity);
  double m[12];
  for (double& value : m) value = values.Number();
  matrix.SetValues(m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8], m[9], m[10], m[11]);
  // A matrix may itself refer to a matrix, which then acts after it. The Visit above ends a chain
  // that comes back to itself.
  return OwnMatrix(entity) * matrix;
}

gp_Pnt IgesGeometry::Point(int entity) {
  if (!entity || text_.At(entity).type != 116) throw Unreadable{"point expected"};
  IgesValues values = text_.Values(entity);
  return gp_Pnt(Triple(values)).Transformed(OwnMatrix(entity));
}

gp_Dir IgesGeometry::Direction(int entity) {
  if (!entity || text_.At(entity).type != 123) throw Unreadable{"direction expected"};
  IgesValues values = text_.Values(entity);
  // A direction only turns with the matrix and ignores its translation. The constructor of gp_Dir
  // brings it to length 1 and raises on a zero vector.
  return gp_Dir(Triple(values)).Transformed(OwnMatrix(entity));
}

// Axis and reference may be 0: z is then the default axis, and the library picks an x direction of
// its own.
gp_Ax3 IgesGeometry::Placement(int location, int axis, int reference) {
  const gp_Pnt origin = Point(location);
  const gp_Dir z = axis ? Direction(axis) : gp_Dir(0, 0, 1);
  if (!reference) return {origin, z};
  const gp_Dir x = Direction(reference);
  // A reference along the axis, either way round, gives no x direction and would make the
  // constructor raise, so it is ignored.
  return x.IsParallel(z, 1e-9) ? gp_Ax3(origin, z) : gp_Ax3(origin, z, x);
}

// --- curves

Handle(Geom_Curve) IgesGeometry::Curve(int entity) {
  // Opened before the look into the cache, so that a curve already known is still marked as used
  // by this body too.
  const Visit visit(*this, entity);
  Handle(Geom_Curve)& curve = curves_[entity];
  // A curve that fails leaves its entry null, so the next request tries again and throws again.
  if (curve.IsNull()) curve = Placed(entity, ReadCurve(entity));
  return curve;
}

Handle(Geom_Curve) IgesGeometry::ReadCurve(int entity) {
  IgesValues values = text_.Values(entity);
  switch (text_.At(entity).type) {
    case 100:
      return Arc(values);
    case 102: {
      std::vector<Handle(Geom_Curve)> parts;
      for (int n = values.Count(); n > 0; --n) parts.push_back(Curve(Reference(values)));
      // Boundaries of trimmed surfaces don't come this way: AddParts and AddFlatParts take
      // composites apart to keep the single curves.
      return Join(parts, 0.01);
    }
    case 104:
      return ConicArc(values);
    case 106:
      return Points(entity, values);
    case 110: {
      const gp_XYZ from = Triple(values), to = Triple(values);
      const double length = (to - from).Modulus();
      if (length < Precision::Confusion()) throw Unreadable{"line without length"};
      // The direction is brought to length 1, so the parameter is the distance from the start:
      // from (0, 0, 0) to (3, 4, 0) it runs from 0 to 5. Ends that coincide have no direction and
      // are refused above.
      return new Geom_TrimmedCurve(new Geom_Line(from, to - from), 0, length);
    }
    case 112:
      return SplineCurve(values);
    case 126:
      return BSplineCurve(values);
  }
  throw Unreadable{"curve: " + std::to_string(text_.At(entity).type)};
}

// Height comes first, then centre, start and end. The radius is taken from the start alone; the
// end only gives an angle.
Handle(Geom_Curve) IgesGeometry::Arc(IgesValues& values) {
  const double z = values.Number(), x = values.Number(), y = values.Number();
  const double x1 = values.Number() - x, y1 = values.Number() - y, x2 = values.Number() - x, y2 = values.Number() - y;
  const double first = std::atan2(y1, x1);
  double last = std::atan2(y2, x2);
  // Arcs run counterclockwise, so the end must have the larger angle: from 90 to -90 degrees
  // becomes 90 to 270. Equal ends mean a full circle, and the margin keeps rounding from turning
  // that into an arc of no length.
  if (last <= first + 1e-9) last += 2 * M_PI;
  const Handle(Geom_Circle) circle = new Geom_Circle(gp_Ax2({x, y, z}, gp_Dir(0, 0, 1)), std::hypot(x1, y1));
  // Almost a full turn is made exactly one, so that the two ends meet.
  if (last - first > 2 * M_PI - 1e-9) return new Geom_TrimmedCurve(circle, first, first + 2 * M_PI);
  return new Geom_TrimmedCurve(circle, first, last);
}

// A trimmed curve has to run upwards. On a reversed parabola or hyperbola the parameters change
// sign, so 3 to 1 becomes -3 to -1 and the direction of travel is kept. Ellipses arrive with their
// end raised already.
static Handle(Geom_Curve) Between(const Handle(Geom_Curve)& curve, double first, double last) {
  if (last < first) return new Geom_TrimmedCurve(curve->Reversed(), -first, -last);
  return new Geom_TrimmedCurve(curve, first, last);
}

// The same equation, whose squares are those of one direction: q v2 + e v + d u + F = 0.
static Handle(Geom_Curve) Parabola(const double (&f)[6], double z) {
  // For y2 - 4x = 0 the turn is 90 degrees, v is (0, 1) and u is (1, 0), with q = 1, d = -4 and e
  // = 0. The top is then the origin, the axis points along x, and the focal length is 4 / 4 = 1.
  const double turn = std::atan2(f[1], f[0] - f[2]) / 2, c = std::cos(turn), s = std::sin(turn);
  // In a parabola one main direction has a square of zero and the other has A + C. Comparing with
  // half of that sum finds the right one despite rounding.
  const bool is_along = std::abs(f[0] * c * c + f[1] * c * s + f[2] * s * s) > std::abs(f[0] + f[2]) / 2;
  const gp_XY v = is_along ? gp_XY(c, s) : gp_XY(-s, c), u(v.Y(), -v.X());
  const double q = f[0] + f[2], d = f[3] * u.X() + f[4] * u.Y(), e = f[3] * v.X() + f[4] * v.Y();
  // Without a term in u the equation describes parallel lines or nothing, and the divisions below
  // would fail.
  if (q == 0 || d == 0) throw Unreadable{"conic without points"};
  // The square in v is completed: the top lies at v = -e / 2q, and u follows from the equation
  // there.
  const gp_XY top = u * ((e * e / (4 * q) - f[5]) / d) - v * (e / (2 * q));
  // The curve opens to the side where -d u / q is positive, and the axis of the library's parabola
  // must point that way.
  const gp_XY axis = u * (d / q > 0 ? -1 : 1);
  return new Geom_Parabola(gp_Ax2({top.X(), top.Y(), z}, gp_Dir(0, 0, 1), gp_Dir(axis.X(), axis.Y(), 0)),
                           std::abs(d / q) / 4);
}

// A x2 + B xy + C y2 + D x + E y + F = 0, turned into its main axes.
Handle(Geom_Curve) IgesGeometry::ConicArc(IgesValues& values) {
  double f[6];
  for (double& value : f) value = values.Number();
  const double z = values.Number(), x1 = values.Number(), y1 = values.Number(), x2 = values.Number(),
               y2 = values.Number();
  // Its sign tells the kind: above zero an ellipse, below zero a hyperbola, and about zero a
  // parabola.
  const double determinant = f[0] * f[2] - f[1] * f[1] / 4;
  const double size = std::max({std::abs(f[0]), std::abs(f[1]), std::abs(f[2])});
  if (!(size > 0)) throw Unreadable{"conic without points"};
  // Measured against the square of the largest coefficient, because multiplying the whole equation
  // by a factor changes the determinant by that factor squared.
  if (std::abs(determinant) < 1e-12 * size * size) {
    const Handle(Geom_Curve) parabola = Parabola(f, z);
    return Between(parabola, FootOn(parabola, {x1, y1, z}), FootOn(parabola, {x2, y2, z}));
  }
  // The centre is where both derivatives of the equation vanish. The division is possible because
  // parabolas have left above.
  const double cx = (f[1] * f[4] / 2 - f[2] * f[3]) / (2 * determinant);
  const double cy = (f[1] * f[3] / 2 - f[0] * f[4]) / (2 * determinant);
  // The constant that remains once the centre is the origin, and the turn that removes the mixed
  // term.
  const double rest = f[5] + (f[3] * cx + f[4] * cy) / 2, turn = std::atan2(f[1], f[0] - f[2]) / 2;
  const double c = std::cos(turn), s = std::sin(turn);
  const double a = f[0] * c * c + f[1] * c * s + f[2] * s * s, b = f[0] * s * s - f[1] * c * s + f[2] * c * c;
  const double rx2 = -rest / a, ry2 = -rest / b;  // squares of the radii, one negative for a hyperbola
  gp_Dir along(c, s, 0);
  double major = rx2, minor = ry2;
  // The library wants the larger radius of an ellipse first, and for a hyperbola the axis that
  // meets the curve. For x2 + 4y2 - 4 = 0 the squares come out as 1 and 4 along a turn of 90
  // degrees, so they swap, and the axis goes to (-1, 0) with the radii 2 and 1.
  if (determinant > 0 ? rx2 < ry2 : rx2 < 0) along = gp_Dir(-s, c, 0), std::swap(major, minor);
  // Refuses ellipses whose squares are both negative and crossing lines, where the constant is 0.
  // Written with a negation so that it also catches a value that isn't a number.
  if (!(major > 0)) throw Unreadable{"conic without points"};
  const gp_Ax2 place({cx, cy, z}, gp_Dir(0, 0, 1), along);
  Handle(Geom_Curve) conic;
  if (determinant > 0) conic = new Geom_Ellipse(place, std::sqrt(major), std::sqrt(minor));
  else conic = new Geom_Hyperbola(place, std::sqrt(major), std::sqrt(-minor));
  const double first = FootOn(conic, {x1, y1, z});
  double last = FootOn(conic, {x2, y2, z});
  // An ellipse goes round from start to end, and equal ends give all of it. A hyperbola isn't
  // periodic, so there Between turns the curve instead.
  if (determinant > 0 && last <= first + 1e-9) last += 2 * M_PI;
  return Between(conic, first, last);
}

Handle(Geom_Curve) IgesGeometry::Points(int entity, IgesValues& values) {
  const int kind = values.Whole(), count = values.Count();
  // Kind 1 gives one height for all points and then pairs; the others give three coordinates per
  // point.
  const double height = kind == 1 ? values.Number() : 0;
  std::vector<gp_Pnt> points;
  for (int i = 0; i < count; ++i) {
    const double x = values.Number(), y = values.Number();
    points.push_back({x, y, kind == 1 ? height : values.Number()});
    if (kind == 3) values.Pass(3);
  }
  const int form = text_.At(entity).form;
  // Form 63 is a closed outline whose first point isn't repeated in the file, so it is added to
  // close the line.
  if (form == 63 && !points.empty()) points.push_back(points.front());
  if (form != 63 && (form < 11 || form > 13)) throw Unreadable{"points without line"};
  return MakePolyline(points);
}

Handle(Geom_Curve) IgesGeometry::SplineCurve(IgesValues& values) {
  values.Pass(3);
  const int pieces = values.Count();
  std::vector<double> breaks;
  for (int i = 0; i <= pieces; ++i) breaks.push_back(values.Number());
  std::vector<gp_Pnt> all;
  for (int i = 0; i < pieces; ++i) {
    gp_XYZ c[4], poles[4];
    // The file has the four coefficients of x together, then those of y, then those of z.
    for (int k = 1; k <= 3; ++k)
      for (gp_XYZ& power : c) power.SetCoord(k, values.Number());
    ToBezier(c, breaks[i + 1] - breaks[i], poles);
    // From the second piece on the first pole is left out, as it is the last of the piece before.
    // Two pieces give 7 poles, which is the number that PieceKnots counts on.
    for (int p = i ? 1 : 0; p < 4; ++p) all.push_back(poles[p]);
  }
  if (pieces < 1) throw Unreadable{"spline without pieces"};
  return MakeCurve(3, all, {}, PieceKnots(breaks));
}

Handle(Geom_Curve) IgesGeometry::BSplineCurve(IgesValues& values) {
  // The first number is the index of the last pole and not the count: with last 3 and degree 3
  // there are 4 poles and 3 + 3 + 2 = 8 knots.
  const int last = values.Count(), degree = values.Count(25);
  values.Pass(2);
  const bool polynomial = values.Whole() == 1;
  values.Pass(1);
  std::vector<double> knots, weights;
  for (int i = 0; i < last + degree + 2; ++i) knots.push_back(values.Needed());
  // Weights are in the file even for a polynomial curve and have to be read to get to the poles.
  // They are dropped when the curve is made.
  for (int i = 0; i <= last; ++i) weights.push_back(values.Needed());
  std::vector<gp_Pnt> poles;
  for (int i = 0; i <= last; ++i) poles.push_back(Triple(values));
  const Handle(Geom_BSplineCurve) curve =
      MakeCurve(degree, poles, polynomial ? std::vector<double>() : weights, KnotsFrom(knots));
  // The stated range is kept within the knots, as the curve has no points beyond them.
  const double from = std::max(values.Number(), curve->FirstParameter());
  const double to = std::min(values.Number(), curve->LastParameter());
  const double tiny = 1e-9 * (curve->LastParameter() - curve->FirstParameter());
  const bool whole = from < curve->FirstParameter() + tiny && to > curve->LastParameter() - tiny;
  // Few algorithms can do with splines that don't begin and end in their poles.
  const bool has_ends = curve->Multiplicity(1) > degree && curve->Multiplicity(curve->NbKnots()) > degree;
  // Cuts the curve to its range, and also one over its full range that lacks end poles, since
  // cutting gives it those. An empty or backward range is ignored and the curve stays whole.
  if (!(whole && has_ends) && to > from + tiny) curve->Segment(from, to);
  return Handle(Geom_Curve)(curve);
}

// --- surfaces

Handle(Geom_Surface) IgesGeometry::Surface(int entity) {
  const Visit visit(*this, entity);
  return Placed(entity, ReadSurface(entity));
}

Handle(Geom_Surface) IgesGeometry::ReadSurface(int entity) {
  IgesValues values = text_.Values(entity);
  const int type = text_.At(entity).type;
  switch (type) {
    case 108: {
      const gp_XYZ normal = Triple(values);
      const double distance = values.Number(), square = normal.SquareModulus();
      if (!(square > 1e-30)) throw Unreadable{"plane without normal"};
      // The point of the plane nearest the origin: normal (0, 0, 2) and distance 6 give (0, 0, 6 /
      // 4 * 2) = (0, 0, 3). The normal needn't have length 1.
      return new Geom_Plane(normal * (distance / square), normal);
    }
    case 114:
      return SplineSurface(values);
    case 118: {
      const Handle(Geom_Curve) first = Curve(Reference(values)), second = Curve(Reference(values));
      // Both curves must run the same way or the ruled surface would twist. Flag 1 says that the
      // start of the first belongs to the end of the second.
      return GeomFill::Surface(first, values.Whole() == 1 ? second->Reversed() : second);
    }
    case 120:
      return Revolution(values);
    case 122: {
      const Handle(Geom_Curve) curve = Periodic(Curve(Reference(values)));
      // The file gives the place to which the start of the curve moves, not a vector. From (1, 0,
      // 0) to (1, 0, 5) the surface reaches from 0 to 5 along the sweep; only that direction is
      // trimmed.
      const gp_Vec way(curve->Value(curve->FirstParameter()), gp_Pnt(Triple(values)));
      return new Geom_RectangularTrimmedSurface(new Geom_SurfaceOfLinearExtrusion(curve, way), 0., way.Magnitude(),
                                                false);
    }
    case 128:
      return BSplineSurface(values);
    case 140:
      return Offset(values);
    case 190:
    case 192:
    case 194:
    case 196:
    case 198:
      return Analytic(entity, values);
  }
  throw Unreadable{"surface: " + std::to_string(type)};
}

Handle(Geom_Surface) IgesGeometry::Revolution(IgesValues& values) {
  const Handle(Geom_Curve) axis = Curve(Reference(values)), curve = Periodic(Curve(Reference(values)));
  const double from = values.Number(), to = values.Number();
  gp_Pnt origin;
  gp_Vec along;
  axis->D1(axis->FirstParameter(), origin, along);
  // IGES has the angle as second parameter: an axis the other way makes up for it.
  const Handle(Geom_SurfaceOfRevolution) whole = new Geom_SurfaceOfRevolution(curve, gp_Ax1(origin, -along));
  // A full turn, or angles that don't ascend, give the untrimmed surface.
  if (to - from > 2 * M_PI - 1e-6 || to <= from) return Handle(Geom_Surface)(whole);
  // About the reversed axis an angle changes its sign, so the limits change sign and places: 0 to
  // 90 degrees becomes -90 to 0.
  return new Geom_RectangularTrimmedSurface(whole, -to, -from, true);
}

Handle(Geom_Surface) IgesGeometry::Offset(IgesValues& values) {
  const gp_XYZ side = Triple(values);
  const double distance = values.Number();
  const Handle(Geom_Surface) basis = Surface(Reference(values));
  double u1, u2, v1, v2;
  basis->Bounds(u1, u2, v1, v2);
  gp_Pnt at;
  gp_Vec u, v;
  // The library offsets along the cross product of the two derivatives, which may point away from
  // the side the file names. The middle of the surface decides, and only the sign of the product
  // counts, so the length of the given vector doesn't matter.
  basis->D1((u1 + u2) / 2, (v1 + v2) / 2, at, u, v);
  return new Geom_OffsetSurface(basis, u.Crossed(v).XYZ().Dot(side) < 0 ? -distance : distance, true);  // kinks or not
}

Handle(Geom_Surface) IgesGeometry::Analytic(int entity, IgesValues& values) {
  const int type = text_.At(entity).type;
  const bool directed = text_.At(entity).form == 1;
  const int location = Reference(values);
  if (type == 196) {
    const double radius = values.Number();
    // A sphere has its radius before the axis, unlike the other types. The axis gets a statement
    // of its own because the order in which arguments are evaluated isn't fixed, and the reference
    // has to be read after it.
    const int axis = directed ? Reference(values) : 0;
    return new Geom_SphericalSurface(Placement(location, axis, directed ? Reference(values) : 0), radius);
  }
  const int axis = Reference(values);
  double sizes[2] = {0, 0};
  // A plane has no sizes, a cylinder one, a cone and a torus two. They must be read before the
  // reference direction that follows them.
  for (int i = 0; i < (type == 190 ? 0 : type == 192 ? 1 : 2); ++i) sizes[i] = values.Number();
  const gp_Ax3 place = Placement(location, axis, directed ? Reference(values) : 0);
  if (type == 190) return new Geom_Plane(place);
  if (type == 192) return new Geom_CylindricalSurface(place, sizes[0]);
  // The file has the radius first and then the angle in degrees; the library wants the angle in
  // radians and before the radius.
  if (type == 194) return new Geom_ConicalSurface(place, sizes[1] * M_PI / 180, sizes[0]);
  return new Geom_ToroidalSurface(place, sizes[0], sizes[1]);
}

// Patches of bicubic polynomials, each with 16 coefficients for x, y and z; the last row and column hold nothing new.
Handle(Geom_Surface) IgesGeometry::SplineSurface(IgesValues& values) {
  values.Pass(2);
  const int rows = values.Count(10000), columns = values.Count(10000);
  if (rows < 1 || columns < 1) throw Unreadable{"spline without patches"};
  // Counted in size_t because 10000 * 10001 * 48 = 4800480000 doesn't fit an int. The extra column
  // lies between the rows and has to be read through, while the extra row comes last and can stay
  // unread.
  values.Expect(size_t(rows) * (columns + 1) * 48);
  std::vector<double> u, v;
  for (int i = 0; i <= rows; ++i) u.push_back(values.Number());
  for (int i = 0; i <= columns; ++i) v.push_back(values.Number());
  const size_t width = 3 * columns + 1;
  std::vector<gp_Pnt> poles((3 * rows + 1) * width);
  for (int i = 0; i < rows; ++i)
    for (int j = 0; j <= columns; ++j) {
      gp_XYZ powers[4][4], rows_of[4][4];  // [v][u]
      for (int k = 1; k <= 3; ++k)
        for (auto& power : powers)
          for (gp_XYZ& coefficient : power) coefficient.SetCoord(k, values.Number());
      // The patch was read only to move on to the next row.
      if (j == columns) continue;
      // First along u, once for each power of v; the results are still coefficients in v. The loop
      // below then turns them into poles along v.
      for (int b = 0; b < 4; ++b) ToBezier(powers[b], u[i + 1] - u[i], rows_of[b]);
      for (int a = 0; a < 4; ++a) {
        const gp_XYZ across[4] = {rows_of[0][a], rows_of[1][a], rows_of[2][a], rows_of[3][a]};
        gp_XYZ corner[4];
        ToBezier(across, v[j + 1] - v[j], corner);
        // Neighbours share their border poles and the later patch writes over the earlier one.
        // With 2 by 2 patches the width is 7, and the first corner of patch (1, 0) falls on 3 * 7
        // = 21, where patch (0, 0) put its pole for a = 3.
        for (int b = 0; b < 4; ++b) poles[(3 * i + a) * width + 3 * j + b] = corner[b];
      }
    }
  return MakeSurface({3, 3}, poles, {}, 3 * rows + 1, PieceKnots(u), PieceKnots(v));
}

Handle(Geom_Surface) IgesGeometry::BSplineSurface(IgesValues& values) {
  // Braces evaluate from left to right, so both last indices are read before both degrees.
  const int last[2] = {values.Count(), values.Count()}, degree[2] = {values.Count(25), values.Count(25)};
  values.Pass(2);
  const bool polynomial = values.Whole() == 1;
  values.Pass(2);
  const size_t rows = last[0] + 1, columns = last[1] + 1;
  // One weight and three coordinates for each pole.
  values.Expect(rows * columns * 4);
  std::vector<double> knots[2];
  for (int k = 0; k < 2; ++k)
    for (int i = 0; i < last[k] + degree[k] + 2; ++i) knots[k].push_back(values.Needed());
  std::vector<double> weights(rows * columns);
  std::vector<gp_Pnt> poles(rows * columns);
  // The file runs through u fastest, the array through v. With 2 rows and 3 columns the fourth
  // value belongs to i = 1, j = 1 and goes to index 4. The poles below follow the same order, so
  // weights and poles match.
  for (size_t j = 0; j < columns; ++j)
    for (size_t i = 0; i < rows; ++i) weights[i * columns + j] = values.Needed();
  for (size_t j = 0; j < columns; ++j)
    for (size_t i = 0; i < rows; ++i) poles[i * columns + j] = Triple(values);
  if (polynomial) weights.clear();
  return MakeSurface(degree, poles, weights, rows, KnotsFrom(knots[0]), KnotsFrom(knots[1]));
}

}  // namespace kvn::kernel
