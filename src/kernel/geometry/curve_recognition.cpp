// Finding the lines and circles that other curves are.
#include <algorithm>

#include "base/angles.h"
#include "kernel/geometry/curve_query.h"

namespace kvn::kernel {
namespace {

constexpr int kSamplesPerPiece = 12;

std::vector<Vec3> Sample(const Curve& curve) {
  const std::vector<double> breaks = curve.Breaks();
  std::vector<Vec3> points{curve.Point(breaks[0])};
  for (size_t piece = 1; piece < breaks.size(); ++piece) {
    const double length = breaks[piece] - breaks[piece - 1];
    for (int i = 1; i <= kSamplesPerPiece; ++i)
      points.push_back(curve.Point(breaks[piece - 1] + length * i / kSamplesPerPiece));
  }
  return points;
}

struct Samples {
  std::vector<Vec3> own, same;

  template <class Test>
  bool All(Test&& test) const {
    return std::all_of(own.begin(), own.end(), test) && std::all_of(same.begin(), same.end(), test);
  }
};

// Shows the definition's 0 .. extent as the interval.
template <class T>
Ref<Curve> Stretched(Ref<T> curve, const Placement& placement, double extent, Interval interval) {
  curve->set_frame({placement});
  const double rate = extent / interval.Length();
  curve->SetParameterization({rate, -rate * interval.min}, interval);
  return curve;
}

Ref<Curve> FitLine(const Samples& samples, double tolerance, Interval interval) {
  const Vec3 start = samples.own.front(), way = samples.own.back() - start;
  const double length = Length(way);
  if (length <= tolerance) return {};
  const Vec3 x = way * (1 / length);
  if (!samples.All([&](Vec3 p) { return Distance(p, start + x * Dot(p - start, x)) <= tolerance; })) return {};
  double reached = 0;
  for (Vec3 p : samples.own) {
    const double along = Dot(p - start, x);
    if (along < reached - tolerance || along > length + tolerance) return {};
    reached = std::max(reached, along);
  }
  const Vec3 aside = std::abs(x.z) < 0.9 ? Vec3{0, 0, 1} : Vec3{1, 0, 0};
  return Stretched(Make<CurveLine>(), {start, x, Normalized(Cross(aside, x))}, length, interval);
}

Ref<Curve> FitCircle(const Samples& samples, double tolerance, Interval interval) {
  std::vector<Vec3> all = samples.own;
  all.insert(all.end(), samples.same.begin(), samples.same.end());
  Vec3 middle, area;
  for (Vec3 p : all) middle += p * (1.0 / all.size());
  for (size_t i = 0; i < samples.own.size(); ++i)
    area += Cross(samples.own[i] - middle, samples.own[(i + 1) % samples.own.size()] - middle);
  const Vec3 z = Normalized(area);
  if (Length(z) == 0) return {};
  const Vec3 u = Normalized(samples.own.front() - middle - z * Dot(samples.own.front() - middle, z));
  const Vec3 centre = CentreOfCircle(all, u, Cross(z, u));
  const auto distance = [&](Vec3 p) { return Length(Cross(z, p - centre)); };  // to the axis
  double radius = 0;
  for (Vec3 p : samples.own) radius += distance(p) / samples.own.size();
  if (!std::isfinite(radius) || radius <= tolerance) return {};
  const auto fits = [&](Vec3 p) { return std::hypot(Dot(p - centre, z), distance(p) - radius) <= tolerance; };
  if (!samples.All(fits)) return {};

  const Vec3 start = samples.own.front() - centre;
  const Vec3 x = Normalized(start - z * Dot(start, z)), y = Cross(z, x);
  double angle = 0;
  Vec3 last = start;
  for (Vec3 p : samples.own) {
    const double step = std::atan2(Dot(Cross(last, p - centre), z), Dot(last, p - centre));
    if (step * radius < -tolerance) return {};  // it turns back
    angle += step;
    last = p - centre;
  }
  if (std::abs(angle - kTurn) * radius <= tolerance) angle = kTurn;
  if (angle > kTurn || angle * radius <= tolerance) return {};
  return Stretched(Make<CurveCircle>(radius), {centre, x, y}, angle, interval);
}

}  // namespace

Vec3 CentreOfCircle(std::span<const Vec3> points, Vec3 x, Vec3 y) {
  Vec3 middle;
  for (Vec3 p : points) middle += p * (1.0 / points.size());
  double xx = 0, xy = 0, yy = 0, xr = 0, yr = 0;
  for (Vec3 p : points) {
    const double u = Dot(p - middle, x), v = Dot(p - middle, y), r = u * u + v * v;
    xx += u * u, xy += u * v, yy += v * v, xr += u * r, yr += v * r;
  }
  return middle + (x * (xr * yy - yr * xy) + y * (yr * xx - xr * xy)) * (0.5 / (xx * yy - xy * xy));
}

Ref<Curve> RecognizeAnalytic(const Curve& curve, double tolerance, AnalyticCurves admitted, const Curve* same) {
  const Samples samples{Sample(curve), same ? Sample(*same) : std::vector<Vec3>()};
  const Ref<Curve> line = FitLine(samples, tolerance, curve.interval());
  Ref<Curve> found = line && admitted.line ? line : Ref<Curve>();
  if (!line && admitted.circle) found = FitCircle(samples, tolerance, curve.interval());
  if (found) found->is_2d = curve.is_2d;
  return found;
}

}  // namespace kvn::kernel
