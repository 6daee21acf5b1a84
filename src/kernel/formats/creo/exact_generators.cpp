/*
 * Reads the curves that surfaces are made from and brings them to one form: a curve in space, or a
 * lone point, with places counted from 0 to 1. GeneratorOf takes the curve's field from a surface,
 * and CurveOf picks the reader by its kind. The readers give places in the curve's own parameter;
 * GeneratorOf reverses them if asked and scales them. It keeps start and rate, by which Evaluate
 * gets back to the curve's parameter.
 */
#include "kernel/formats/creo/exact_generators.h"

#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>

#include "base/angles.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/cubics.h"
#include "kernel/formats/creo/exact_values.h"
#include "kernel/formats/creo/followed_surfaces.h"
#include "kernel/formats/creo/splines.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel::creo {
namespace {

// Places lie evenly from first to last, which may also run downwards. An arc shorter than kArc
// still makes one piece.
Generator ArcPiece(const Handle(Geom_Curve)& curve, double first, double last) {
  const int pieces = std::clamp(static_cast<int>(std::abs(last - first) / kArc), 1, 100);
  Generator made{curve, {}, {}};
  for (int i = 0; i <= pieces; ++i) made.places.push_back(first + (last - first) * i / pieces);
  return made;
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
    // Solves square * t * t + linear * t = share * start, which puts the point at this share. This
    // form of the root doesn't divide by square, which is 0 for equal weights: with 1, 1, 1 linear
    // is 1 and t equals share.
    const double t = 2 * share * start / (linear + std::sqrt(linear * linear + 4 * square * share * start));
    const double sum = start * (1 - t) * (1 - t) + 2 * corner * t * (1 - t) + end * t * t,
                 sum_rate = 2 * (corner * (1 - 2 * t) + end * t - start * (1 - t));
    // How fast share grows with t. Dividing the slope by it gives the slope along share, which is
    // what the cubics have as parameter.
    const double rate = (2 * end * t + corner * (1 - 2 * t) - share * sum_rate) / sum;
    gp_Pnt point;
    gp_Vec slope;
    conic->D1(t, point, slope);
    shares.push_back(share), points.push_back(point.XYZ()), slopes.push_back(slope.XYZ() / rate);
  }
  return {MakeCubics(shares, points, slopes, Bends::AtKnots), {}};
}

Generator PolesSplineOf(const Field& curve) {
  std::vector<gp_XYZ> written;
  for (const Field pole : curve["c_pnts"]) written.push_back(PointOf(pole, "dum_array"));
  std::vector<double> weights = WeightsOf(curve), knots = NumbersOf(curve, "params", 2);
  const std::vector<gp_Pnt> poles = PolesIn(written, weights);
  const Handle(Geom_Curve) made = MakeCurve(curve.Whole("degree"), poles, weights, KnotsFrom(knots));
  // Only after KnotsFrom has had the repeated knots: 0, 0, 0, 1, 1, 1 leaves the places 0, 1.
  knots.erase(std::unique(knots.begin(), knots.end()), knots.end());
  if (weights.size() == 3 && curve.Whole("degree") == 2) return SketchedConic(made, weights);
  return {made, {}, std::move(knots)};
}

Generator LineOf(const Field& line) {
  const gp_Pnt from = PointOf(line, "end1"), to = PointOf(line, "end2");
  const double length = from.Distance(to);
  // Ends that coincide give no direction for a line, so the generator is a lone point.
  if (length < 1e-12) return {nullptr, from.XYZ()};
  return {new Geom_Line(from, gp_Vec(from, to)), {}, {0, length}};
}

Generator ArcOf(const Field& arc) {
  // With x cross y as the axis, angles count from x towards y.
  const gp_Dir x = PointOf(arc, "x_vec"), y = PointOf(arc, "y_vec");
  const gp_Ax2 axes(PointOf(arc, "center"), x.Crossed(y), x);
  return ArcPiece(new Geom_Circle(axes, arc.Number("radius")), arc.Number("t0"), arc.Number("t1"));
}

Generator ConicOf(const Field& conic) {
  const gp_Ax3 axes = AxesOf(conic);
  const double x = conic.Number("c1"), y = conic.Number("c2"), first = conic.Number("t0"), last = conic.Number("t1");
  if (!(x > 0) || !(y > 0)) throw Unreadable{"radius of a conic"};
  // The file's t0 and t1 aren't used as they are: angle turns them into parameters of the ellipse
  // that was made.
  const auto [ellipse, angle] = MakeEllipse(axes.Ax2(), x, y);
  return ArcPiece(ellipse, angle(first), angle(last));
}

Generator CurveOf(const Field& curve) {
  const std::string_view kind = curve.kind();
  if (kind == "spline") return {CubicsOf(curve), {}, NumbersOf(curve, "params", 2)};
  if (kind == "b_spline") return PolesSplineOf(curve);
  if (kind == "point") return {nullptr, PointOf(curve, "pnt")};
  if (kind == "line") return LineOf(curve);
  if (kind == "trf_arc") return ArcOf(curve);
  if (kind == "conic") return ConicOf(curve);
  throw Unreadable{"curve of kind " + std::string(kind)};
}

// Faces reach a little beyond the ends of a spline, where it goes on as its last pieces do. Of one that is far shorter
// than that, the digits of the file tell nothing there.
void DropTinyEnds(std::vector<double>& parameters, std::vector<gp_XYZ>& points, std::vector<gp_XYZ>& slopes) {
  if (points.size() != parameters.size() || (!slopes.empty() && slopes.size() != points.size())) return;
  const double first = parameters.front(), last = parameters.back(), least = 1e-4 * std::abs(last - first);
  size_t begin = 1, end = parameters.size() - 1;  // of what stays between the ends
  while (begin < end && std::abs(parameters[begin] - first) < least) ++begin;
  while (begin < end && std::abs(last - parameters[end - 1]) < least) --end;
  const auto drop = [&](auto& list) {
    // The back goes first, as erasing at the front would shift the indexes. Parameters 0, 0.00005,
    // 0.5, 1 give begin 2 and end 3 and leave 0, 0.5, 1.
    list.erase(list.begin() + end, list.end() - 1), list.erase(list.begin() + 1, list.begin() + begin);
  };
  drop(parameters), drop(points);
  if (!slopes.empty()) drop(slopes);
}

}  // namespace

void Generator::Evaluate(double at, gp_XYZ& value, gp_XYZ& slope) const {
  value = point, slope = {};
  if (curve.IsNull()) return;
  gp_Pnt p;
  gp_Vec v;
  curve->D1(start + rate * at, p, v);
  // By the chain rule: the slope is wanted along at, not along the curve's own parameter.
  value = p.XYZ(), slope = v.XYZ() * rate;
}

Handle(Geom_BSplineCurve) CubicsOf(const Field& spline) {
  std::vector<double> parameters = NumbersOf(spline, "params", 2);
  std::vector<gp_XYZ> points = PointsOf(spline, "i_pnts");
  std::vector<gp_XYZ> slopes;
  if (spline["tangts"]) slopes = PointsOf(spline, "tangts");
  // Has to come before SlopesOf, so that the dropped points don't shape the slopes.
  DropTinyEnds(parameters, points, slopes);
  if (spline["tangts"]) return MakeCubics(parameters, points, slopes, Bends::AtKnots);
  const std::vector<gp_XYZ> ends = PointsOf(spline, "end_tangts");
  if (ends.size() < 2) throw Unreadable{"directions of a spline"};
  return MakeCubics(parameters, points, SlopesOf(parameters, points, ends[0], ends[1]), Bends::Smoothly);
}

Generator GeneratorOf(const Field& surface, std::string_view name) {
  const Field curve = surface[name];
  if (!curve) throw Unreadable{"surface without its curve"};
  Generator made = CurveOf(curve);
  if (made.places.front() == made.places.back()) throw Unreadable{"curve without length"};
  if (curve.Whole("flip", 1) < 0) std::ranges::reverse(made.places);
  // Places 2, 3, 6 reversed are 6, 3, 2: start is 6, rate is -4 and the places become 0, 0.75, 1.
  // The check for equal ends above keeps rate from being 0.
  made.start = made.places.front(), made.rate = made.places.back() - made.start;
  for (double& place : made.places) place = (place - made.start) / made.rate;
  return made;
}

}  // namespace kvn::kernel::creo
