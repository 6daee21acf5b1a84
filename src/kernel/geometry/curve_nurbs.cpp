// Curves as NURBS.
#include <algorithm>

#include "kernel/geometry/bspline.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/surface_curve.h"

namespace kvn::kernel {
namespace {

constexpr size_t kMaxPieces = 100'000;

Ref<CurveNurbs> Nurbs(int degree, std::vector<Vec3> control_points, std::vector<double> knots) {
  auto nurbs = Make<CurveNurbs>();
  nurbs->degree = degree;
  nurbs->control_points = std::move(control_points);
  nurbs->knots = std::move(knots);
  return nurbs;
}

// --- exact forms

Ref<CurveNurbs> Polygon(const Curve& curve) {
  const std::vector<double> breaks = curve.Breaks();
  std::vector<Vec3> points;
  std::vector<double> knots{breaks.front()};
  for (double t : breaks) points.push_back(curve.Point(t)), knots.push_back(t);
  knots.push_back(breaks.back());
  return Nurbs(1, std::move(points), std::move(knots));
}

// Makes t a knot of full multiplicity, so that the spline can be cut there.
void InsertKnot(CurveNurbs& nurbs, double t) {
  const int p = nurbs.degree;
  std::vector<double>& knots = nurbs.knots;
  const bool rational = !nurbs.weights.empty();
  for (auto count = std::count(knots.begin(), knots.end(), t); count < p; ++count) {
    const size_t k = std::upper_bound(knots.begin(), knots.end(), t) - knots.begin() - 1;  // knots[k] <= t
    std::vector<Vec3> points = nurbs.control_points;
    std::vector<double> weights = nurbs.weights;
    points.insert(points.begin() + k - count, points[k - count]);
    if (rational) weights.insert(weights.begin() + k - count, weights[k - count]);
    for (size_t i = k - p + 1; i + count <= k; ++i) {
      const double s = (t - knots[i]) / (knots[i + p] - knots[i]);
      const double before = rational ? nurbs.weights[i - 1] * (1 - s) : 1 - s,
                   after = rational ? nurbs.weights[i] * s : s;
      points[i] = (nurbs.control_points[i - 1] * before + nurbs.control_points[i] * after) * (1 / (before + after));
      if (rational) weights[i] = before + after;
    }
    knots.insert(knots.begin() + k + 1, t);
    nurbs.control_points = std::move(points);
    nurbs.weights = std::move(weights);
  }
}

// The knot that is as good as equal to t, else t: a spline with two knots one rounding step apart is refused by many.
double Snapped(double t, const std::vector<double>& knots) {
  const auto after = std::lower_bound(knots.begin(), knots.end(), t);
  const double tolerance = 1e-11 * (knots.back() - knots.front());
  if (after != knots.end() && *after - t <= tolerance) return *after;
  return after != knots.begin() && t - after[-1] <= tolerance ? after[-1] : t;
}

Ref<CurveNurbs> Cut(const CurveNurbs& source) {
  auto nurbs = Make<CurveNurbs>(source);
  const Interval interval{Snapped(source.interval().min, source.knots), Snapped(source.interval().max, source.knots)};
  if (interval == source.DefinedRange()) return nurbs;
  const int p = nurbs->degree;
  InsertKnot(*nurbs, interval.min);
  InsertKnot(*nurbs, interval.max);
  const auto keep = [](auto& values, size_t first, size_t last) {
    values.erase(values.begin() + last, values.end());
    values.erase(values.begin(), values.begin() + first);
  };
  const size_t first = std::upper_bound(nurbs->knots.begin(), nurbs->knots.end(), interval.min) - nurbs->knots.begin();
  const size_t last = std::lower_bound(nurbs->knots.begin(), nurbs->knots.end(), interval.max) - nurbs->knots.begin();
  keep(nurbs->control_points, first - p - 1, last);
  if (!nurbs->weights.empty()) keep(nurbs->weights, first - p - 1, last);
  keep(nurbs->knots, first, last);
  nurbs->knots.insert(nurbs->knots.begin(), p + 1, interval.min);
  nurbs->knots.insert(nurbs->knots.end(), p + 1, interval.max);
  return nurbs;
}

// An arc of a conic whose weight at half an arc h is given. In their plain parameterisations the shoulder of every
// conic lies in the middle of its parameters.
template <class Weight>
Ref<CurveNurbs> Conic(const Curve& curve, double longest_arc, Weight&& weight_of) {
  const Interval interval = curve.interval();
  const double arc = interval.Length() * std::abs(curve.parameterization().a);
  const int count = std::max(1, static_cast<int>(std::ceil(arc / longest_arc - 1e-9)));
  const double weight = weight_of(arc / count / 2);
  const Vec3 centre = curve.frame().placement.origin;
  const auto at = [&](double i) { return interval.min + interval.Length() * i / count; };
  auto nurbs = Nurbs(2, {curve.Point(interval.min)}, {interval.min, interval.min, interval.min});
  for (int i = 0; i < count; ++i) {
    const Vec3 shoulder = curve.Point(at(i + 0.5)), end = curve.Point(at(i + 1));
    const Vec3 corner = weight == 1 ? shoulder * 2 - (nurbs->control_points.back() + end) * 0.5
                                    : centre + (shoulder - centre) * (1 / weight);
    nurbs->control_points.insert(nurbs->control_points.end(), {corner, end});
    nurbs->knots.insert(nurbs->knots.end(), i + 1 < count ? 2 : 3, at(i + 1));
  }
  if (weight != 1) {
    for (size_t i = 0; i < nurbs->control_points.size(); ++i) nurbs->weights.push_back(i % 2 ? weight : 1);
  }
  return nurbs;
}

// --- approximation: quintic pieces that share point, slope and curvature with the curve where they meet

struct Joint {
  double t;
  Vec3 before[3], after[3];  // point and two derivatives on both sides

  Joint(const Curve& curve, double t, bool is_break) : t(t) {
    if (is_break) {
      curve.EvaluateBefore(t, 2, before);
      curve.EvaluateBefore(t + (std::abs(t) + curve.interval().Length()) * 2e-13, 2, after);  // just after it
      before[0] = after[0] = curve.Point(t);
    } else {
      curve.Evaluate(t, 2, after);
      std::copy_n(after, 3, before);
    }
  }
  bool IsSmooth() const {
    const auto equal = [](Vec3 a, Vec3 b) { return Distance(a, b) <= 1e-9 * (Length(a) + Length(b)); };
    return equal(before[1], after[1]) && equal(before[2], after[2]);
  }
};

// The control point of a quintic whose knots are three times the joint and two others, this far away from it.
Vec3 ControlPoint(const Vec3* d, double a, double b) { return d[0] + d[1] * ((a + b) / 5) + d[2] * (a * b / 20); }

bool IsClose(const Curve& curve, const Joint& from, const Joint& to, double tolerance) {
  const double h = to.t - from.t;
  const Vec3 bezier[] = {from.after[0],
                         ControlPoint(from.after, h, 0),
                         ControlPoint(from.after, h, h),
                         ControlPoint(to.before, -h, -h),
                         ControlPoint(to.before, -h, 0),
                         to.before[0]};
  static constexpr double kBinomials[] = {1, 5, 10, 10, 5, 1};
  for (double s : {0.13, 0.31, 0.5, 0.69, 0.87}) {
    Vec3 point;
    for (int i = 0; i <= 5; ++i) point += bezier[i] * (kBinomials[i] * std::pow(s, i) * std::pow(1 - s, 5 - i));
    if (!(Distance(point, curve.Point(from.t + s * h)) <= tolerance)) return false;
  }
  return true;
}

void AddJoints(const Curve& curve, Joint end, double tolerance, std::vector<Joint>& joints) {
  std::vector<Joint> ahead{end};
  while (!ahead.empty()) {
    const Joint &from = joints.back(), &to = ahead.back();
    if (IsClose(curve, from, to, tolerance)) {
      joints.push_back(to);
      ahead.pop_back();
    } else {
      const double middle = (from.t + to.t) / 2;
      if (joints.size() + ahead.size() > kMaxPieces || to.t - from.t < curve.interval().Length() * 1e-9)
        throw GeometryError("curve can't be approximated");
      ahead.emplace_back(curve, middle, false);
    }
  }
}

Ref<CurveNurbs> Approximation(const Curve& curve, double tolerance) {
  const std::vector<double> breaks = curve.Breaks();
  std::vector<Joint> joints{Joint(curve, breaks[0], true)};
  for (size_t i = 1; i < breaks.size(); ++i) AddJoints(curve, Joint(curve, breaks[i], true), tolerance, joints);
  std::vector<Vec3> points;
  std::vector<double> knots;
  for (size_t i = 0; i < joints.size(); ++i) {
    const Joint& joint = joints[i];
    const bool first = i == 0, last = i + 1 == joints.size();
    const double back = first ? 0 : joints[i - 1].t - joint.t, on = last ? 0 : joints[i + 1].t - joint.t;
    if (!first && !last && joint.IsSmooth()) {
      for (const auto& [a, b] : {std::pair{back, back}, {back, on}, {on, on}})
        points.push_back(ControlPoint(joint.after, a, b));
      knots.insert(knots.end(), 3, joint.t);
      continue;
    }
    if (!first)
      points.insert(points.end(), {ControlPoint(joint.before, back, back), ControlPoint(joint.before, back, 0)});
    points.push_back(joint.after[0]);
    if (!last) points.insert(points.end(), {ControlPoint(joint.after, on, 0), ControlPoint(joint.after, on, on)});
    knots.insert(knots.end(), first || last ? 6 : 5, joint.t);
  }
  return Nurbs(5, std::move(points), std::move(knots));
}

Ref<CurveNurbs> Convert(const Curve& curve, double tolerance, bool keep_parameter) {
  if (const auto* nurbs = As<CurveNurbs>(&curve)) return Cut(*nurbs);
  if (Is<CurveLine>(&curve) || Is<CurvePolyline>(&curve)) return Polygon(curve);
  if (const auto* parabola = As<CurveParabola>(&curve); parabola && !parabola->other_parameterization)
    return Conic(curve, 1e300, [](double) { return 1.0; });
  if (!keep_parameter) {
    if (Is<CurveCircle>(&curve) || Is<CurveEllipse>(&curve))
      return Conic(curve, std::acos(-1) / 2, [](double half) { return std::cos(half); });
    if (const auto* hyperbola = As<CurveHyperbola>(&curve); hyperbola && !hyperbola->other_parameterization)
      return Conic(curve, 2, [](double half) { return std::cosh(half); });
  }
  return Approximation(curve, tolerance);
}

}  // namespace

Ref<CurveNurbs> ToNurbs(const Curve& curve, double tolerance, bool keep_parameter) {
  if (!(curve.interval().Length() > 0)) throw GeometryError("curve without length");
  Ref<CurveNurbs> nurbs = Convert(curve, tolerance, keep_parameter);
  if (!nurbs->IsSound()) throw GeometryError("curve without a NURBS form");
  nurbs->is_2d = curve.is_2d;
  nurbs->TrimToDefinition();
  return nurbs;
}

}  // namespace kvn::kernel
