/*
 * Turns curve and surface structures of a neutral file into Open CASCADE geometry. Splines are
 * read by field name; the other kinds go by the order and sizes of their number fields, which
 * Fields collects once. A type number picks the surface, while a curve is known by its fields
 * alone. Surfaces made from curves read those through the same function as edges do.
 */
#include "kernel/formats/creo/neutral_geometry.h"

#include <GeomFill.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Ax3.hxx>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/cubics.h"
#include "kernel/formats/creo/followed_surfaces.h"
#include "kernel/formats/creo/splines.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel::creo {
namespace {

// The numbers of a structure, field by field, and the structures in it. Files call most fields in several ways, but have
// them in one order.
struct Fields {
  // Only fields with numbers get an index here; texts and structures don't. For a cylinder, 0 to 2
  // are the axes, 3 the origin and 4 the radius.
  std::vector<std::vector<double>> numbers;
  std::vector<size_t> structures;

  Fields(const Text& text, size_t line) {
    for (const size_t field : text.FieldsOf(line)) {
      // Its numbers would shift the index of those after it, and Have would no longer fit.
      if (text.At(field).name == "tan_cond") continue;
      if (text.At(field).value.starts_with("->")) structures.push_back(field);
      else if (std::vector<double> values = text.NumbersAt(field); !values.empty())
        numbers.push_back(std::move(values));
    }
  }

  // Whether the fields have so many numbers each.
  bool Have(std::initializer_list<size_t> sizes) const {
    // The count of fields and the size of each must agree: two points fit {3, 3}, but with a third
    // field they don't.
    return std::ranges::equal(numbers, sizes, {}, &std::vector<double>::size);
  }
  gp_Pnt Point(size_t i) const {
    if (i >= numbers.size() || numbers[i].size() < 3) throw Unreadable{"no point"};
    return PointsIn(numbers[i])[0];
  }
  gp_Vec Vector(size_t i) const { return Point(i).XYZ(); }
  double Number(size_t i) const {
    if (i >= numbers.size()) throw Unreadable{"no number"};
    return numbers[i][0];
  }
  // Two in the plane, the normal, and the origin.
  gp_Ax3 Axes() const {
    gp_Ax3 axes(Point(3), Vector(2), Vector(0));
    // The second vector only settles the handedness; gp_Ax3 works out Y from the other two.
    if (axes.YDirection().Dot(Vector(1)) < 0) axes.YReverse();
    return axes;
  }
};

// Counted from one axis towards another; arcs may run backwards.
Handle(Geom_Curve) ArcOf(const gp_Pnt& center, const gp_Vec& x, const gp_Vec& y, double major, double minor,
                         double start, double end) {
  // The trimmed curve is to run with rising angles. Turning Y over and negating both angles gives
  // the same points in the same order: from 1.5 back to 0.5 becomes -1.5 up to -0.5.
  const bool is_backwards = end < start;
  const gp_Ax2 axes(center, x.Crossed(is_backwards ? -y : y), x);
  if (is_backwards) start = -start, end = -end;
  // Both ends go through angle, which turns angles of the file into parameters of this curve.
  const auto [curve, angle] = MakeEllipse(axes, major, minor);
  return new Geom_TrimmedCurve(curve, angle(start), angle(end));
}

// None where all are 1.
std::vector<double> WeightsOf(const Text& text, size_t line) {
  return text.Has(line, "weights") ? text.Numbers(line, "weights") : std::vector<double>();
}

Handle(Geom_Curve) MadeCurve(const Text& text, size_t line) {
  if (text.Has(line, "c_pnts")) {
    std::vector<double> weights = WeightsOf(text, line);
    const std::vector<gp_Pnt> poles = PolesIn(PointsIn(text.Numbers(line, "c_pnts", 3)), weights);
    return MakeCurve(text.Whole(line, "degree"), poles, weights, KnotsFrom(text.Numbers(line, "params")));
  }
  const Fields fields(text, line);
  if (fields.Have({3, 3})) {
    const gp_Pnt from = fields.Point(0), to = fields.Point(1);
    if (from.Distance(to) < 1e-12) throw Unreadable{"line without length"};
    return new Geom_TrimmedCurve(new Geom_Line(from, gp_Vec(from, to)), 0, from.Distance(to));
  }
  // A circle: two axes, the centre, both angles, and one radius that serves as both half-axes.
  if (fields.Have({3, 3, 3, 1, 1, 1}))
    return ArcOf(fields.Point(2), fields.Vector(0), fields.Vector(1), fields.Number(5), fields.Number(5),
                 fields.Number(3), fields.Number(4));
  if (fields.Have({3, 3, 3, 1, 1, 1, 1}))  // the second vector is the normal
    return ArcOf(fields.Point(0), fields.Vector(1), fields.Vector(2).Crossed(fields.Vector(1)), fields.Number(3),
                 fields.Number(4), fields.Number(5), fields.Number(6));
  // Parameters, points and slopes of a cubic spline: 4 parameters go with 12 and 12 numbers, three
  // for each point. A single parameter makes no piece.
  if (const size_t count = fields.numbers.empty() ? 0 : fields.numbers[0].size();
      count > 1 && fields.Have({count, 3 * count, 3 * count}))
    return MakeCubics(fields.numbers[0], PointsIn(fields.numbers[1]), PointsIn(fields.numbers[2]), Bends::AtKnots);
  throw Unreadable{"unknown curve"};
}

// --- surfaces

// The curves that a surface is made of lie in its axes.
Handle(Geom_Curve) Generator(const Text& text, const Fields& fields, size_t i) {
  if (i >= fields.structures.size()) throw Unreadable{"surface without its curve"};
  gp_Trsf place;
  // Moves the curve from the standard axes into those of the surface. RoundSurface leaves this out
  // and takes its curves where they stand.
  place.SetDisplacement(gp_Ax3(), fields.Axes());
  return Handle(Geom_Curve)::DownCast(MadeCurve(text, fields.structures[i])->Transformed(place));
}

Handle(Geom_Surface) SplineSurface(const Text& text, size_t line) {
  return SurfaceOfPoles(text.Numbers(line, "degree", 2), PointsIn(text.Numbers(line, "c_pnts", 3)),
                        WeightsOf(text, line), text.Numbers(line, "u_params"), text.Numbers(line, "v_params"));
}

Handle(Geom_Surface) GridSurface(const Fields& fields) {
  if (fields.numbers.size() < 6) throw Unreadable{"points of a surface"};
  const auto points = [&](size_t i) { return PointsIn(fields.numbers[i]); };
  // The fields go into the grid in the order of the file: two lists of parameters, then four of
  // points or vectors.
  return MakeCubicSurface({fields.numbers[0], fields.numbers[1], points(2), points(3), points(4), points(5)},
                          Bends::AtKnots);
}

// By its curves, which start anywhere. The angles stand beside the surface.
Handle(Geom_Surface) RoundSurface(const Text& text, size_t line, const Fields& fields) {
  if (fields.structures.size() < 3) throw Unreadable{"round without its curves"};
  const auto curve = [&](size_t i) { return MadeCurve(text, fields.structures[i]); };
  const Round round{curve(0), curve(1), curve(2)};
  const auto angle = [&](std::string_view field, double usual) {
    // Only the first number of uv_min and uv_max is read, which is the angle. Limited to a turn
    // either way, the surface spans two turns at most; without these fields it covers half a turn.
    return text.Has(line, field) ? std::clamp(text.Number(line, field), -kTurn, kTurn) : usual;
  };
  return SurfaceOf(round, {{angle("uv_min", 0), angle("uv_max", kTurn / 2)},
                           {round.starts->FirstParameter(), round.starts->LastParameter()}});
}

}  // namespace

Handle(Geom_Curve) CurveOf(const Text& text, size_t line) {
  const size_t curve = text.Find(line, "curve");
  if (!curve) throw Unreadable{"no curve"};
  return MadeCurve(text, curve);
}

Handle(Geom_Surface) SurfaceOf(const Text& text, size_t line) {
  // The names after Cylinder count on from it, so Cone is 37, Grid 40 and Spline 45, and their
  // order matters. A number without a case, such as that of Coons, ends in the throw below.
  enum { Plane = 34, Cylinder = 36, Cone, Torus, Coons, Grid, Round, Ruled, Revolved, Extruded, Spline };
  const size_t surface = text.Find(line, "surface");
  const int type = text.Whole(line, "surface_type");
  if (!surface) throw Unreadable{"no surface"};
  // Splines are read by name, so collecting the fields first would only read their poles twice.
  if (type == Spline) return SplineSurface(text, surface);
  const Fields fields(text, surface);
  switch (type) {
    case Plane:
      return new Geom_Plane(fields.Axes());
    case Cylinder:
      return new Geom_CylindricalSurface(fields.Axes(), fields.Number(4));
    case Cone:
      // The number is the half angle; radius 0 puts the tip at the origin of the axes.
      return new Geom_ConicalSurface(fields.Axes(), fields.Number(4), 0);
    case Torus:
      return new Geom_ToroidalSurface(fields.Axes(), fields.Number(4), fields.Number(5));
    case Grid:
      return GridSurface(fields);
    case Round:
      return RoundSurface(text, line, fields);
    case Ruled:
      return GeomFill::Surface(Generator(text, fields, 0), Generator(text, fields, 1));
    case Revolved:
      // The normal of the axes is the line to turn about; for an extrusion it is the direction to
      // sweep.
      return new Geom_SurfaceOfRevolution(Generator(text, fields, 0), fields.Axes().Axis());
    case Extruded:
      return new Geom_SurfaceOfLinearExtrusion(Generator(text, fields, 0), fields.Axes().Direction());
    default:
      throw Unreadable{"surface of type " + std::to_string(type)};
  }
}

}  // namespace kvn::kernel::creo
