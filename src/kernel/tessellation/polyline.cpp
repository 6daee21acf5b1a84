#include <numbers>

#include "kernel/geometry/curve.h"
#include "kernel/geometry/ends.h"
#include "kernel/geometry/error.h"
#include "kernel/tessellation/mesher.h"

namespace kvn::kernel {
namespace {

class Sampler {
 public:
  Sampler(const Curve& curve, double height, double angle, std::vector<Vec3>& points)
      : curve_(curve), height_(height), min_cosine_(std::cos(angle * std::numbers::pi / 180)), points_(points) {}

  struct Sample {
    double t = 0;
    Vec3 point, direction;
  };
  Sample At(double t) const {
    Vec3 results[2];
    curve_.Evaluate(t, 1, results);
    return {t, results[0], Normalized(results[1])};
  }

  // Adds the points behind a up to b.
  void Add(const Sample& a, const Sample& b, int depth = 0) {
    constexpr int kDeepest = 14;
    // Two places that lie unevenly: the middle alone can fall on the chord of a curve that winds.
    const Sample first = At(a.t + 0.37 * (b.t - a.t)), second = At(a.t + 0.68 * (b.t - a.t));
    const bool is_flat = IsFlat(a, first, b) && IsFlat(a, second, b);
    if (depth == kDeepest || (is_flat && IsAlong(a, first) && IsAlong(a, second) && IsAlong(a, b))) {
      points_.push_back(b.point);
      return;
    }
    const Sample middle = At((a.t + b.t) / 2);
    Add(a, middle, depth + 1);
    Add(middle, b, depth + 1);
  }

 private:
  bool IsFlat(const Sample& a, const Sample& between, const Sample& b) const {
    const Vec3 chord = b.point - a.point, to = between.point - a.point;
    const double length = Dot(chord, chord);
    const double at = length > 0 ? std::clamp(Dot(to, chord) / length, 0., 1.) : 0;
    return Length(to - chord * at) <= height_;
  }
  bool IsAlong(const Sample& a, const Sample& b) const {
    const double cosine = Dot(a.direction, b.direction);
    return cosine >= min_cosine_ || cosine == 0;  // 0: most likely one of them stands still
  }

  const Curve& curve_;
  const double height_, min_cosine_;
  std::vector<Vec3>& points_;
};

// The size of the curve, by a few of its points.
double SizeOf(const Curve& curve, const std::vector<double>& breaks) {
  Box box;
  for (double t : breaks) box.Extend(curve.Point(t));
  for (int i = 1; i < 16; ++i) box.Extend(curve.Point(breaks.front() + (breaks.back() - breaks.front()) * i / 16));
  return box.Diagonal();
}

bool HasEnds(Interval interval) { return HasStart(interval) && HasEnd(interval) && !interval.IsEmpty(); }

}  // namespace

Ref<TessellationWire> PolylineOf(const Curve& curve, Interval interval, const MeshParameters& parameters) try {
  if (interval.IsEmpty()) interval = curve.interval();
  if (!HasEnds(interval)) return nullptr;
  std::vector<double> breaks{interval.min};
  for (double t : curve.Breaks())
    if (t > interval.min && t < interval.max) breaks.push_back(t);
  breaks.push_back(interval.max);

  const double size = SizeOf(curve, breaks);
  const double height =
      parameters.chord_height > 0 ? parameters.chord_height : size / std::max(parameters.chord_height_ratio, 1.);
  std::vector<Vec3> points{curve.Point(interval.min)};
  Sampler sampler(curve, std::max(height, size * 1e-6), std::clamp(parameters.angle_tolerance, 0.5, 90.), points);
  for (size_t i = 1; i < breaks.size(); ++i) {
    // The direction at the end of a stretch is the one with which it arrives.
    const double from = breaks[i - 1], to = breaks[i];
    Sampler::Sample end = sampler.At(to - 1e-6 * (to - from));
    end.t = to;
    end.point = curve.Point(to);
    sampler.Add(sampler.At(from), end);
  }
  auto wire = Make<TessellationWire>();
  wire->SetPoints(points);
  return wire;
} catch (const GeometryError&) {
  return nullptr;
}

}  // namespace kvn::kernel
