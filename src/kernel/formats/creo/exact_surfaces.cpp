#include "kernel/formats/creo/exact_surfaces.h"

#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <gp_Ax3.hxx>
#include <numbers>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/cubics.h"
#include "kernel/bodies/longer_splines.h"
#include "kernel/formats/creo/splines.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel::creo {
namespace {

constexpr double kPi = std::numbers::pi;
constexpr double kArc = kPi / 18;  // that a cubic follows to a few millionths of its radius

std::vector<double> NumbersOf(const Field& field, std::string_view name, size_t least = 1) {
  const std::span<const double> numbers = field.Numbers(name, least);
  return {numbers.begin(), numbers.end()};
}

std::vector<gp_XYZ> PointsOf(const Field& field, std::string_view name) { return PointsIn(field.Numbers(name, 3)); }
gp_XYZ PointOf(const Field& field, std::string_view name) { return PointsOf(field, name)[0]; }

// The axes are the columns of three rows; the origin is the fourth.
gp_Ax3 AxesOf(const Field& field) {
  const std::span<const double> n = field.Numbers("local_sys", 12);
  gp_Ax3 axes(gp_Pnt(n[9], n[10], n[11]), gp_Dir(n[2], n[5], n[8]), gp_Dir(n[0], n[3], n[6]));
  if (axes.YDirection().XYZ().Dot({n[1], n[4], n[7]}) < 0) axes.YReverse();
  return axes;
}

// --- curves that make surfaces

struct Generator {
  Handle(Geom_Curve) curve;  // null for a point
  gp_XYZ point = {};
  std::vector<double> places = {0, 1};  // parameters where it changes, with its ends
  double start = 0, rate = 1;           // of its parameter, where the file counts another one

  void Evaluate(double at, gp_XYZ& value, gp_XYZ& slope) const {
    value = point, slope = {};
    if (curve.IsNull()) return;
    gp_Pnt p;
    gp_Vec v;
    curve->D1(start + rate * at, p, v);
    value = p.XYZ(), slope = v.XYZ() * rate;
  }
};

Generator ArcPiece(const Handle(Geom_Curve)& curve, double first, double last) {
  const int pieces = std::clamp(static_cast<int>(std::abs(last - first) / kArc), 1, 100);
  Generator made{curve, {}, {}};
  for (int i = 0; i <= pieces; ++i) made.places.push_back(first + (last - first) * i / pieces);
  return made;
}

Generator SplineOf(const Field& curve) {
  const std::vector<double> parameters = NumbersOf(curve, "params", 2);
  const std::vector<gp_XYZ> points = PointsOf(curve, "i_pnts");
  if (curve["tangts"])
    return {MakeCubics(parameters, points, PointsOf(curve, "tangts"), Bends::AtKnots), {}, parameters};
  const std::vector<gp_XYZ> ends = PointsOf(curve, "end_tangts");
  if (ends.size() < 2) throw Unreadable{"directions of a spline"};
  return {
      MakeCubics(parameters, points, SlopesOf(parameters, points, ends[0], ends[1]), Bends::Smoothly), {}, parameters};
}

// A conic between two ends, by the corner where their directions meet. Its parameter tells how far along the line between
// the ends it is, seen in the direction of the corner.
Generator SketchedConic(const Handle(Geom_Curve)& conic, const std::vector<double>& weights) {
  constexpr int kPieces = 48;
  const double start = weights[0], corner = weights[1], end = weights[2];
  std::vector<double> shares;
  std::vector<gp_XYZ> points, slopes;
  for (int i = 0; i <= kPieces; ++i) {
    const double share = double(i) / kPieces, linear = (1 - 2 * share) * corner + 2 * share * start,
                 square = (1 - share) * end - (1 - 2 * share) * corner - share * start;
    const double t = 2 * share * start / (linear + std::sqrt(linear * linear + 4 * square * share * start));
    const double sum = start * (1 - t) * (1 - t) + 2 * corner * t * (1 - t) + end * t * t,
                 sum_rate = 2 * (corner * (1 - 2 * t) + end * t - start * (1 - t));
    const double rate = (2 * end * t + corner * (1 - 2 * t) - share * sum_rate) / sum;
    gp_Pnt point;
    gp_Vec slope;
    conic->D1(t, point, slope);
    shares.push_back(share), points.push_back(point.XYZ()), slopes.push_back(slope.XYZ() / rate);
  }
  return {MakeCubics(shares, points, slopes, Bends::AtKnots), {}};
}

// None where all are 1.
std::vector<double> WeightsOf(const Field& spline) {
  return spline["weights"] ? NumbersOf(spline, "weights") : std::vector<double>();
}

Generator PolesSplineOf(const Field& curve) {
  std::vector<gp_XYZ> written;
  for (const Field pole : curve["c_pnts"]) written.push_back(PointOf(pole, "dum_array"));
  std::vector<double> weights = WeightsOf(curve), knots = NumbersOf(curve, "params", 2);
  const std::vector<gp_Pnt> poles = PolesIn(written, weights);
  const Handle(Geom_Curve) made = MakeCurve(curve.Whole("degree"), poles, weights, KnotsFrom(knots));
  knots.erase(std::ranges::unique(knots).begin(), knots.end());
  if (weights.size() == 3 && curve.Whole("degree") == 2) return SketchedConic(made, weights);
  return {made, {}, std::move(knots)};
}

Generator GeneratorOf(const Field& curve) {
  const std::string_view kind = curve.kind();
  if (kind == "spline") return SplineOf(curve);
  if (kind == "b_spline") return PolesSplineOf(curve);
  if (kind == "point") return {nullptr, PointOf(curve, "pnt")};
  if (kind == "line") {
    const gp_Pnt from = PointOf(curve, "end1"), to = PointOf(curve, "end2");
    const double length = from.Distance(to);
    if (length < 1e-12) return {nullptr, from.XYZ()};
    return {new Geom_Line(from, gp_Vec(from, to)), {}, {0, length}};
  }
  if (kind == "trf_arc") {
    const gp_Dir x = PointOf(curve, "x_vec"), y = PointOf(curve, "y_vec");
    const gp_Ax2 axes(PointOf(curve, "center"), x.Crossed(y), x);
    return ArcPiece(new Geom_Circle(axes, curve.Number("radius")), curve.Number("t0"), curve.Number("t1"));
  }
  if (kind == "conic") {
    const gp_Ax3 axes = AxesOf(curve);
    const double x = curve.Number("c1"), y = curve.Number("c2"), first = curve.Number("t0"), last = curve.Number("t1");
    if (!(x > 0) || !(y > 0)) throw Unreadable{"radius of a conic"};
    const auto [ellipse, angle] = MakeEllipse(axes.Ax2(), x, y);
    return ArcPiece(ellipse, angle(first), angle(last));
  }
  throw Unreadable{"curve of kind " + std::string(kind)};
}

// Surfaces count their curves from 0 to 1, some against their direction.
Generator GeneratorIn(const Field& surface, std::string_view name) {
  const Field curve = surface[name];
  if (!curve) throw Unreadable{"surface without its curve"};
  Generator made = GeneratorOf(curve);
  if (made.places.front() == made.places.back()) throw Unreadable{"curve without length"};
  if (curve.Whole("flip", 1) < 0) std::ranges::reverse(made.places);
  made.start = made.places.front(), made.rate = made.places.back() - made.start;
  for (double& place : made.places) place = (place - made.start) / made.rate;
  return made;
}

Handle(Geom_Curve) Placed(const Generator& generator, const gp_Ax3& axes) {
  if (generator.curve.IsNull()) throw Unreadable{"surface of a point"};
  gp_Trsf place;
  place.SetDisplacement(gp_Ax3(), axes);
  return Handle(Geom_Curve)::DownCast(generator.curve->Transformed(place));
}

// --- surfaces that are followed by splines

struct Place {
  gp_XYZ point, along_u, along_v, mixed;  // and its derivatives
};

// Those of the places that lie in a range, and its ends, which have a little more than the face.
std::vector<double> PlacesIn(const Interval& range, const std::vector<double>& places) {
  const double margin = 1e-3 * range.Length() + 1e-9;
  const Interval wide{range.min - margin, range.max + margin};
  std::vector<double> inside{wide.min};
  for (const double place : places)
    if (place > inside.back() + margin && place < wide.max - margin) inside.push_back(place);
  inside.push_back(wide.max);
  return inside;
}

std::vector<double> EvenPlaces(const Interval& range, double step) {
  const int pieces = std::clamp(static_cast<int>(std::ceil(range.Length() / step)), 1, 2000);
  std::vector<double> places;
  for (int i = 0; i <= pieces; ++i) places.push_back(range.min + range.Length() * i / pieces);
  return places;
}

ExactSurface Followed(std::vector<double> u, std::vector<double> v, const std::function<Place(double, double)>& at) {
  constexpr size_t kMost = 200'000;
  SurfaceGrid grid;
  grid.u = std::move(u), grid.v = std::move(v);
  if (grid.size() > kMost) throw Unreadable{"surface with too many points"};
  for (const double of_u : grid.u)
    for (const double of_v : grid.v) {
      const Place place = at(of_u, of_v);
      grid.points.push_back(place.point), grid.along_u.push_back(place.along_u);
      grid.along_v.push_back(place.along_v), grid.mixed.push_back(place.mixed);
    }
  return {MakeCubicSurface(grid, Bends::AtKnots), {}, {}};
}

// Lines between two curves.
ExactSurface Ruled(const Field& surface, const Domain& part) {
  const Generator first = GeneratorIn(surface, "curve_1"), second = GeneratorIn(surface, "curve_2");
  std::vector<double> places = first.places;
  places.insert(places.end(), second.places.begin(), second.places.end());
  std::ranges::sort(places);
  const gp_Ax3 axes = AxesOf(surface);
  const gp_XYZ origin = axes.Location().XYZ(), x = axes.XDirection().XYZ(), y = axes.YDirection().XYZ(),
               z = axes.Direction().XYZ();
  const auto turned = [&](const gp_XYZ& v) { return x * v.X() + y * v.Y() + z * v.Z(); };
  return Followed(PlacesIn(part.u, places), PlacesIn(part.v, {}), [&](double u, double v) {
    gp_XYZ start, start_slope, end, end_slope;
    first.Evaluate(u, start, start_slope), second.Evaluate(u, end, end_slope);
    return Place{origin + turned(start * (1 - v) + end * v), turned(start_slope * (1 - v) + end_slope * v),
                 turned(end - start), turned(end_slope - start_slope)};
  });
}

// What a rolling ball leaves: arcs that begin at one spline and turn about another; a third tells their axes.
ExactSurface Rolled(const Field& surface, const Domain& part) {
  const auto spline = [&](std::string_view name) {
    if (!surface[name]) throw Unreadable{"round without its curves"};
    return SplineOf(surface[name]);
  };
  const Generator starts = spline("pnt_spline"), centres = spline("ctr_spline"), axes = spline("tan_spline");
  const double first = surface.Number("par_v_0"), rate = surface.Number("par_v_1") - first;
  if (!(rate > 0)) throw Unreadable{"round without length"};
  std::vector<double> places;
  for (const std::vector<double>& one : {starts.places, centres.places, axes.places})
    for (size_t i = 0; i < one.size(); ++i) {
      places.push_back((one[i] - first) / rate);
      if (i > 0) places.push_back(((one[i - 1] + one[i]) / 2 - first) / rate);
    }
  std::ranges::sort(places);
  return Followed(EvenPlaces(part.u, kArc), PlacesIn(part.v, places), [&](double u, double v) {
    gp_XYZ start, start_slope, centre, centre_slope, axis, axis_slope;
    const double at = first + rate * v;
    starts.Evaluate(at, start, start_slope), centres.Evaluate(at, centre, centre_slope);
    axes.Evaluate(at, axis, axis_slope);
    const gp_XYZ out = start - centre, out_slope = start_slope - centre_slope;
    const gp_XYZ side = axis.Crossed(out), side_slope = axis_slope.Crossed(out) + axis.Crossed(out_slope);
    const double c = std::cos(u), s = std::sin(u);
    return Place{centre + out * c + side * s, side * c - out * s,
                 (centre_slope + out_slope * c + side_slope * s) * rate, (side_slope * c - out_slope * s) * rate};
  });
}

// --- splines

ExactSurface PolesSurface(const Field& surface) {
  return {SurfaceOfPoles(surface.Numbers("degree", 2), PointsOf(surface, "c_pnts"), WeightsOf(surface),
                         NumbersOf(surface, "u_params"), NumbersOf(surface, "v_params")),
          {},
          {}};
}

// A grid of points. Files often know derivatives at its border only: the spline is smooth then, and tells the others.
class GridReader {
 public:
  explicit GridReader(const Field& surface) : surface_(surface) {
    grid_.u = NumbersOf(surface, "u_params", 2), grid_.v = NumbersOf(surface, "v_params", 2);
    grid_.points = PointsOf(surface, "i_points");
    if (grid_.points.size() != grid_.size()) throw Unreadable{"points of a surface"};
    const std::vector<double> closed = NumbersOf(surface, "tan_cond", 2);
    for (const int k : {0, 1}) is_ring_[k] = closed[k] == kRing;
  }

  Bends Read() {
    if (surface_["uv_deriv"]) {
      grid_.along_u = PointsOf(surface_, "u_tangts"), grid_.along_v = PointsOf(surface_, "v_tangts");
      grid_.mixed = PointsOf(surface_, "uv_deriv");
      return Bends::AtKnots;
    }
    const size_t rows = grid_.u.size(), columns = grid_.v.size();
    if (!is_ring_[0]) ends_u_ = Ends("end_u_tangts", columns);
    if (!is_ring_[1]) ends_v_ = Ends("end_v_tangts", rows);
    if (!is_ring_[0] && !is_ring_[1]) corners_ = Ends("end_uv_deriv", 2);
    grid_.along_u = AlongU(grid_.points, columns, ends_u_);
    grid_.along_v = AlongV(grid_.points, ends_v_);
    // What the ends in v do along u, and then the same in between.
    std::vector<gp_XYZ> mixed_ends;
    if (!is_ring_[1]) {
      std::vector<gp_XYZ> by_row;
      for (size_t row = 0; row < rows; ++row) by_row.push_back(ends_v_[row]), by_row.push_back(ends_v_[rows + row]);
      const std::vector<gp_XYZ> mixed = AlongU(by_row, 2, corners_);
      for (const size_t end : {0, 1})
        for (size_t row = 0; row < rows; ++row) mixed_ends.push_back(mixed[2 * row + end]);
    }
    grid_.mixed = AlongV(grid_.along_u, mixed_ends);
    return Bends::Smoothly;
  }
  const SurfaceGrid& grid() const { return grid_; }

 private:
  static constexpr double kRing = 4;

  std::vector<gp_XYZ> Ends(std::string_view name, size_t count) const {
    std::vector<gp_XYZ> ends = PointsOf(surface_, name);
    if (ends.size() != 2 * count) throw Unreadable{"directions of a surface"};
    return ends;
  }

  // Ends are those of all first ones, then those of all last ones.
  std::vector<gp_XYZ> AlongU(const std::vector<gp_XYZ>& values, size_t columns, const std::vector<gp_XYZ>& ends) const {
    std::vector<gp_XYZ> slopes(values.size());
    for (size_t column = 0; column < columns; ++column) {
      std::vector<gp_XYZ> line;
      for (size_t i = column; i < values.size(); i += columns) line.push_back(values[i]);
      const std::vector<gp_XYZ> made =
          is_ring_[0] ? RingSlopesOf(grid_.u, line) : SlopesOf(grid_.u, line, ends[column], ends[columns + column]);
      for (size_t row = 0; row < made.size(); ++row) slopes[row * columns + column] = made[row];
    }
    return slopes;
  }
  std::vector<gp_XYZ> AlongV(const std::vector<gp_XYZ>& values, const std::vector<gp_XYZ>& ends) const {
    const size_t rows = grid_.u.size(), columns = grid_.v.size();
    std::vector<gp_XYZ> slopes;
    for (size_t row = 0; row < rows; ++row) {
      const std::vector<gp_XYZ> line(values.begin() + row * columns, values.begin() + (row + 1) * columns);
      const std::vector<gp_XYZ> made =
          is_ring_[1] ? RingSlopesOf(grid_.v, line) : SlopesOf(grid_.v, line, ends[row], ends[rows + row]);
      slopes.insert(slopes.end(), made.begin(), made.end());
    }
    return slopes;
  }

  const Field& surface_;
  SurfaceGrid grid_;
  bool is_ring_[2];
  std::vector<gp_XYZ> ends_u_, ends_v_, corners_;
};

ExactSurface GridSurface(const Field& surface) {
  GridReader reader(surface);
  const Bends bends = reader.Read();
  return {MakeCubicSurface(reader.grid(), bends), {}, {}};
}

// Threads: a spline whose points are distances from an axis, angles about it, and heights.
ExactSurface WoundSurface(const Field& surface, const Domain& part) {
  const Field spline = surface["splsrf"];
  if (!spline) throw Unreadable{"thread without its spline"};
  const Handle(Geom_Surface) unwound = GridSurface(spline).geometry;
  const gp_Ax3 axes = AxesOf(surface);
  const gp_XYZ origin = axes.Location().XYZ(), x = axes.XDirection().XYZ(), y = axes.YDirection().XYZ(),
               z = axes.Direction().XYZ();
  // As many places as the angle along each parameter needs.
  const auto places = [&](const Interval& range, const std::vector<double>& knots, bool is_u) {
    std::vector<double> coarse = PlacesIn(range, knots), fine;
    const double other = is_u ? (part.v.min + part.v.max) / 2 : (part.u.min + part.u.max) / 2;
    const auto angle = [&](double at) { return (is_u ? unwound->Value(at, other) : unwound->Value(other, at)).Y(); };
    for (size_t i = 0; i + 1 < coarse.size(); ++i) {
      const int pieces =
          std::clamp(static_cast<int>(std::abs(angle(coarse[i + 1]) - angle(coarse[i])) / kArc), 1, 2000);
      for (int k = 0; k < pieces; ++k) fine.push_back(coarse[i] + (coarse[i + 1] - coarse[i]) * k / pieces);
    }
    fine.push_back(coarse.back());
    return fine;
  };
  return Followed(places(part.u, NumbersOf(spline, "u_params"), true),
                  places(part.v, NumbersOf(spline, "v_params"), false), [&](double u, double v) {
                    gp_Pnt p;
                    gp_Vec du, dv, duu, dvv, duv;
                    unwound->D2(u, v, p, du, dv, duu, dvv, duv);
                    const gp_XYZ out = x * std::cos(p.Y()) + y * std::sin(p.Y()),
                                 side = y * std::cos(p.Y()) - x * std::sin(p.Y());
                    const double r = p.X();
                    const auto slope = [&](const gp_Vec& d) { return out * d.X() + side * (r * d.Y()) + z * d.Z(); };
                    return Place{origin + out * r + z * p.Z(), slope(du), slope(dv),
                                 slope(duv) + side * (du.X() * dv.Y() + dv.X() * du.Y()) - out * (r * du.Y() * dv.Y())};
                  });
}

// --- round ones

ExactSurface Cone(const Field& surface) {
  const double angle = surface.Number("half_angle");
  ExactSurface cone{new Geom_ConicalSurface(AxesOf(surface), angle, 0), {}, {}};
  cone.v.rate = 1 / std::cos(angle);  // the file counts along the axis
  return cone;
}

ExactSurface Torus(const Field& surface) {
  gp_Ax3 axes = AxesOf(surface);
  const double major = surface.Number("radius1"), minor = surface.Number("radius2");
  if (!(minor > 0)) throw Unreadable{"radius of a torus"};
  if (std::abs(major) < 1e-9 * minor) return {new Geom_SphericalSurface(axes, minor), {}, {}};
  if (major > 0) return {new Geom_ToroidalSurface(axes, major, minor), {}, {}};
  // The inner part of a torus that meets itself: the same from the other side of the axis.
  ExactSurface torus{new Geom_ToroidalSurface(axes, -major, minor), {}, {}};
  torus.u.start = kPi;
  torus.v.start = kPi, torus.v.rate = -1;
  return torus;
}

}  // namespace

ExactSurface SurfaceOf(const Field& surface, const Domain& part) {
  const std::string_view kind = surface.kind();
  if (kind == "plane") return {new Geom_Plane(AxesOf(surface)), {}, {}};
  if (kind == "cylinder") return {new Geom_CylindricalSurface(AxesOf(surface), surface.Number("radius")), {}, {}};
  if (kind == "cone") return Cone(surface);
  if (kind == "torus") return Torus(surface);
  if (kind == "splsrf" || kind == "b_splsrf")
    return {Extended((kind == "splsrf" ? GridSurface(surface) : PolesSurface(surface)).geometry, part), {}, {}};
  if (kind == "ruled_srf") return Ruled(surface, part);
  if (kind == "fillet_srf") return Rolled(surface, part);
  if (kind == "cyl_splsrf") return WoundSurface(surface, part);
  if (kind == "tab_cyl" || kind == "srf_rev") {
    const gp_Ax3 axes = AxesOf(surface);
    const Generator generator = GeneratorIn(surface, "curve");
    const Interval& range = kind == "tab_cyl" ? part.u : part.v;
    const double first = generator.start + generator.rate * range.min,
                 last = generator.start + generator.rate * range.max;
    const Handle(Geom_Curve) curve = Extended(Placed(generator, axes), {std::min(first, last), std::max(first, last)});
    if (kind == "tab_cyl")
      return {new Geom_SurfaceOfLinearExtrusion(curve, axes.Direction()), {generator.start, generator.rate}, {}};
    return {new Geom_SurfaceOfRevolution(curve, axes.Axis()), {}, {generator.start, generator.rate}};
  }
  throw Unreadable{"surface of kind " + std::string(kind)};
}

}  // namespace kvn::kernel::creo
