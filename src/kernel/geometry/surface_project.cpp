#include <algorithm>
#include <cmath>
#include <optional>

#include "base/angles.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/ends.h"
#include "kernel/geometry/spline_spans.h"
#include "kernel/geometry/surface_grid.h"
#include "kernel/geometry/surface_query.h"

namespace kvn::kernel {
namespace {

double Clamp(double t, Interval interval) { return std::clamp(t, interval.min, interval.max); }
Vec2 Clamp(Vec2 uv, const Domain& domain) { return {Clamp(uv.x, domain.u), Clamp(uv.y, domain.v)}; }

// Half the squared distance of a place of the surface from the point, with its derivatives by u and v.
struct Separation {
  Separation(const Surface& surface, Vec3 point, Vec2 uv) {
    Vec3 d[9];
    surface.Evaluate(uv, 2, d);
    const Vec3 way = d[0] - point, du = d[3], dv = d[1];
    place = d[0];
    value = Dot(way, way) / 2;
    gradient = {Dot(way, du), Dot(way, dv)};
    flat = {Dot(du, du), Dot(du, dv), Dot(dv, dv)};
    curved = {flat.uu + Dot(way, d[6]), flat.uv + Dot(way, d[4]), flat.vv + Dot(way, d[2])};
  }

  double Distance() const { return std::sqrt(2 * value); }
  // How far the way misses being perpendicular, as a length on the surface.
  bool IsPerpendicular() const {
    const double u = flat.uu > 0 ? std::abs(gradient.x) / std::sqrt(flat.uu) : 0;
    const double v = flat.vv > 0 ? std::abs(gradient.y) / std::sqrt(flat.vv) : 0;
    return std::max(u, v) <= 5e-9 * (1 + Distance());
  }

  struct Matrix {
    double uu, uv, vv;
    double Determinant() const { return uu * vv - uv * uv; }
    bool IsPositive() const { return uu > 0 && vv > 0 && Determinant() > 1e-12 * uu * vv; }
  };
  Vec3 place;
  double value;
  Vec2 gradient;
  Matrix flat, curved;  // without and with the surface's curvature; the former always leads downhill
};

// Where the linear gradient vanishes. At a pole, where one parameter has no effect, only the other moves.
Vec2 StepTo(const Separation::Matrix& m, Vec2 gradient) {
  if (std::abs(m.Determinant()) > 1e-12 * std::abs(m.uu * m.vv) + 1e-300)
    return Vec2{m.uv * gradient.y - m.vv * gradient.x, m.uv * gradient.x - m.uu * gradient.y} * (1 / m.Determinant());
  if (std::abs(m.uu) > std::abs(m.vv)) return {-gradient.x / m.uu, 0};
  return {0, m.vv != 0 ? -gradient.y / m.vv : 0};
}

bool IsNegligible(Vec2 step, const Domain& domain) {
  return std::abs(step.x) <= 1e-14 * domain.u.Length() && std::abs(step.y) <= 1e-14 * domain.v.Length();
}

// Newton's way to the nearest perpendicular foot, be it the lowest or the highest place around.
std::optional<Vec2> FootNear(const Surface& surface, Vec3 point, Vec2 uv) {
  for (int i = 0; i < 30; ++i) {
    const Separation separation(surface, point, uv);
    const Vec2 next = Clamp(uv + StepTo(separation.curved, separation.gradient), surface.domain());
    const bool is_done = IsNegligible(next - uv, surface.domain());
    uv = next;
    if (is_done) break;
  }
  if (Separation(surface, point, uv).IsPerpendicular()) return uv;
  return {};
}

// Downhill to the nearest place around; the border stops what would lead across it.
Vec2 LowestFrom(const Surface& surface, Vec3 point, Vec2 uv) {
  const Domain& domain = surface.domain();
  // Round a closed surface the way goes on at the other end.
  const bool u_is_round = surface.IsPeriodic(Direction::U), v_is_round = surface.IsPeriodic(Direction::V);
  const auto into = [](double t, Interval interval, bool is_round) {
    return is_round ? t - interval.Length() * std::floor((t - interval.min) / interval.Length()) : Clamp(t, interval);
  };
  const auto is_stopped = [](double t, Interval interval, double slope) {
    return (t <= interval.min && slope > 0) || (t >= interval.max && slope < 0);
  };
  Separation here(surface, point, uv);
  for (int i = 0; i < 100; ++i) {
    const bool u_is_stopped = !u_is_round && is_stopped(uv.x, domain.u, here.gradient.x);
    const bool v_is_stopped = !v_is_round && is_stopped(uv.y, domain.v, here.gradient.y);
    const auto free_part = [&](Separation::Matrix matrix) {
      if (u_is_stopped) matrix.uu = 1, matrix.uv = 0;
      if (v_is_stopped) matrix.vv = 1, matrix.uv = 0;
      return matrix;
    };
    const Separation::Matrix curved = free_part(here.curved);
    const Vec2 gradient{u_is_stopped ? 0 : here.gradient.x, v_is_stopped ? 0 : here.gradient.y};
    Vec2 step = StepTo(curved.IsPositive() ? curved : free_part(here.flat), gradient);
    // Where the distance hardly bends, the step would be endless.
    step = step * std::min({1.0, domain.u.Length() / std::abs(step.x), domain.v.Length() / std::abs(step.y)});
    for (int halvings = 0;; ++halvings, step = step * 0.5) {
      const Vec2 next{into(uv.x + step.x, domain.u, u_is_round), into(uv.y + step.y, domain.v, v_is_round)};
      if (halvings == 40 || IsNegligible(next - uv, domain)) return uv;
      const Separation there(surface, point, next);
      if (there.value < here.value) {
        uv = next;
        here = there;
        break;
      }
    }
  }
  return uv;
}

// --- places to begin at

// The surface sampled so closely that no foot hides between the samples.
class Samples {
 public:
  Samples(const Surface& surface, Vec3 point)
      : Samples(surface, point, TicksOf(surface, Direction::U, 24), TicksOf(surface, Direction::V, 24)) {}
  Samples(const Surface& surface, Vec3 point, std::vector<double> u, std::vector<double> v)
      : u_(std::move(u)), v_(std::move(v)) {
    values_.reserve(u_.size() * v_.size());
    for (const SurfaceSample& sample : SampleGrid(surface, u_, v_)) {
      const Vec3 way = sample.point - point;
      values_.push_back({Dot(way, way), Dot(way, sample.du), Dot(way, sample.dv)});
    }
  }

  // The middles of the cells in which both slopes change their sign.
  std::vector<Vec2> AroundFeet() const {
    std::vector<Vec2> starts;
    for (size_t i = 1; i < u_.size(); ++i) {
      for (size_t j = 1; j < v_.size(); ++j) {
        const Value* const corners[] = {&At(i - 1, j - 1), &At(i - 1, j), &At(i, j - 1), &At(i, j)};
        const auto changes = [&](double Value::*slope) {
          const auto [least, most] =
              std::minmax({corners[0]->*slope, corners[1]->*slope, corners[2]->*slope, corners[3]->*slope});
          return least <= 0 && most >= 0;
        };
        if (changes(&Value::u_slope) && changes(&Value::v_slope))
          starts.push_back({(u_[i - 1] + u_[i]) / 2, (v_[j - 1] + v_[j]) / 2});
      }
    }
    return starts;
  }

  // What is nearer than its neighbours; on the border, than its neighbours there.
  std::vector<Vec2> Lowest() const {
    std::vector<Vec2> starts;
    for (size_t i = 0; i < u_.size(); ++i) {
      for (size_t j = 0; j < v_.size(); ++j) {
        const bool on_u_end = i == 0 || i + 1 == u_.size(), on_v_end = !on_u_end && (j == 0 || j + 1 == v_.size());
        const size_t last_i = on_u_end ? i : i + 1, last_j = on_v_end ? j : std::min(j + 1, v_.size() - 1);
        bool is_lowest = true;
        for (size_t k = on_u_end ? i : i - 1; k <= last_i; ++k) {
          for (size_t l = on_v_end || j == 0 ? j : j - 1; l <= last_j; ++l)
            is_lowest &= At(i, j).squared <= At(k, l).squared;
        }
        if (is_lowest) starts.push_back({u_[i], v_[j]});
      }
    }
    return starts;
  }

 private:
  struct Value {
    double squared, u_slope, v_slope;
  };
  const Value& At(size_t i, size_t j) const { return values_[i * v_.size() + j]; }

  std::vector<double> u_, v_;
  std::vector<Value> values_;
};

// --- feet on analytic surfaces, in their own parameters and without regard to the domain

// On the half-plane of angle u, in which the point has a radius (negative beyond the axis) and a height.
void AddProfileFeet(const Surface& surface, double u, double radius, double height, std::vector<Vec2>& feet) {
  const auto add_circle = [&](double centre) {
    const double v = std::atan2(height, radius - centre);
    feet.push_back({u, v});
    feet.push_back({u, v > 0 ? v - kTurn / 2 : v + kTurn / 2});
  };
  if (const auto* cone = As<SurfaceCone>(&surface)) {
    const double slope = std::tan(cone->semi_angle);
    feet.push_back({u, ((radius - cone->radius) * slope + height) / (1 + slope * slope)});
  } else if (const auto* torus = As<SurfaceTorus>(&surface)) {
    add_circle(torus->major_radius);
  } else if (Is<SurfaceSphere>(&surface)) {
    add_circle(0);
  } else {
    feet.push_back({u, height});
  }
}

// None when the surface is no analytic one or is distorted.
std::vector<Vec2> AnalyticFeet(const Surface& surface, Vec3 point) {
  const auto [placement, scale] = surface.frame();
  const Vec3 way = point - placement.origin;
  const Vec3 p{Dot(way, placement.x) / scale.x, Dot(way, placement.y) / scale.y, Dot(way, placement.Z()) / scale.z};
  if (Is<SurfacePlane>(&surface)) return {{p.x, p.y}};
  const bool is_turned = Is<SurfaceCylinder>(&surface) || Is<SurfaceCone>(&surface) || Is<SurfaceSphere>(&surface) ||
                         Is<SurfaceTorus>(&surface);
  if (!is_turned || std::abs(scale.x) != std::abs(scale.y) || std::abs(scale.x) != std::abs(scale.z)) return {};

  const double radius = std::hypot(p.x, p.y);
  // From the axis it is equally far in all directions.
  const Domain domain = surface.parameterization()(surface.domain());
  const double u = radius > 0 ? std::atan2(p.y, p.x) : (domain.u.min + domain.u.max) / 2;
  std::vector<Vec2> feet;
  AddProfileFeet(surface, u, radius, p.z, feet);
  AddProfileFeet(surface, u + kTurn / 2, -radius, p.z, feet);
  return feet;
}

// Seen along its direction, an extrusion is its curve.
std::vector<Vec2> ExtrusionFeet(const SurfaceExtrusion& surface, Vec3 point) {
  const Frame frame = surface.frame();
  const Vec3 direction = frame.TransformVector(surface.direction), d = Normalized(direction);
  const Matrix4x4 flatten({1 - d.x * d.x, -d.x * d.y, -d.x * d.z, 0, -d.y * d.x, 1 - d.y * d.y, -d.y * d.z, 0,
                           -d.z * d.x, -d.z * d.y, 1 - d.z * d.z, 0, 0, 0, 0, 1});
  const Ref<Curve> curve = Transformed(*surface.curve, Matrix4x4(frame) * flatten);
  curve->Trim(surface.parameterization()(surface.domain()).u);
  std::vector<Vec2> feet;
  for (const CurvePoint& foot : Project(*curve, flatten.TransformPoint(point))) {
    const Vec3 way = point - frame.TransformPoint(surface.curve->Point(foot.parameter));
    feet.push_back({foot.parameter, Dot(way, direction) / Dot(direction, direction)});
  }
  return feet;
}

// --- solutions

// Into the domain, if need be by whole periods. Ends that stand for infinity are none.
std::optional<Vec2> Within(const Surface& surface, Vec2 uv) {
  const auto into = [&](double& t, Direction direction) {
    const Interval interval = Along(direction, surface.domain());
    const double period = surface.Period(direction), slack = 1e-10 * interval.Length();
    if (period > 0) t -= period * std::floor((t - interval.min + slack) / period);
    if (HasStart(interval) && t < interval.min) t = t < interval.min - slack ? NAN : interval.min;
    if (HasEnd(interval) && t > interval.max) t = t > interval.max + slack ? NAN : interval.max;
    return !std::isnan(t);
  };
  if (into(uv.x, Direction::U) && into(uv.y, Direction::V)) return uv;
  return {};
}

class Solutions {
 public:
  Solutions(const Surface& surface, Vec3 point) : surface_(surface), point_(point) {}

  void Add(Vec2 uv) {
    const Vec3 place = surface_.Point(uv);
    const double distance = Distance(place, point_);
    for (Vec3 known : places_) {
      if (Distance(place, known) <= 1e-8 * (1 + distance)) return;
    }
    places_.push_back(place);
    points_.push_back({uv, distance});
  }
  double Nearest() const {
    double nearest = INFINITY;
    for (const SurfacePoint& point : points_) nearest = std::min(nearest, point.distance);
    return nearest;
  }
  std::vector<SurfacePoint> Sorted() && {
    std::stable_sort(points_.begin(), points_.end(),
                     [](const SurfacePoint& a, const SurfacePoint& b) { return a.distance < b.distance; });
    return std::move(points_);
  }

 private:
  const Surface& surface_;
  Vec3 point_;
  std::vector<Vec3> places_;
  std::vector<SurfacePoint> points_;
};

// Only the spans that matter are sampled.
void AddFeetOf(const SplineSpans& spans, const Surface& surface, Vec3 point, Solutions& solutions) {
  const auto samples_of = [&](const Domain& span) {
    const auto ticks = [](Interval t) {
      return std::vector{t.min, t.min + t.Length() / 3, t.max - t.Length() / 3, t.max};
    };
    return Samples(surface, point, ticks(span.u), ticks(span.v));
  };
  for (const Domain& span : spans.WithFeet())
    for (Vec2 start : samples_of(span).AroundFeet())
      if (const auto uv = FootNear(surface, point, start)) solutions.Add(*uv);
  SurfacePoint lowest{{}, solutions.Nearest()};
  const double before = lowest.distance;
  spans.FromTheNearest([&](const Domain& span) {
    for (Vec2 start : samples_of(span).Lowest()) {
      const SurfacePoint found = ProjectFrom(surface, point, start);
      if (found.distance < lowest.distance) lowest = found;
    }
    return lowest.distance;
  });
  if (lowest.distance < before - 1e-9) solutions.Add(lowest.uv);
}

}  // namespace

std::vector<SurfacePoint> Project(const Surface& surface, Vec3 point) {
  Solutions solutions(surface, point);
  const UvMap to_shown = surface.parameterization().Inverse();
  const auto shown_point = [&](Vec2 uv) { return surface.Point(to_shown(uv)); };

  if (const std::vector<Vec2> feet = AnalyticFeet(surface, point); !feet.empty()) {
    const Vec2 nearest = *std::min_element(feet.begin(), feet.end(), [&](Vec2 a, Vec2 b) {
      return Distance(shown_point(a), point) < Distance(shown_point(b), point);
    });
    for (Vec2 foot : feet) {
      if (const auto uv = Within(surface, to_shown(foot))) solutions.Add(*uv);
    }
    if (Within(surface, to_shown(nearest))) return std::move(solutions).Sorted();
  }
  if (const auto* spline = As<SurfaceNurbs>(&surface)) {
    const SplineSpans spans(*spline, point);
    if (constexpr size_t kMany = 50; spans.Count() > kMany) {
      AddFeetOf(spans, surface, point, solutions);
      return std::move(solutions).Sorted();
    }
  }
  const Samples samples(surface, point);
  if (const auto* extrusion = As<SurfaceExtrusion>(&surface)) {
    for (Vec2 start : ExtrusionFeet(*extrusion, point)) {
      const auto uv = Within(surface, to_shown(start));
      if (uv && Separation(surface, point, *uv).IsPerpendicular()) solutions.Add(*uv);
    }
  } else {
    for (Vec2 start : samples.AroundFeet()) {
      if (const auto uv = FootNear(surface, point, start)) solutions.Add(*uv);
    }
  }
  SurfacePoint lowest{{}, INFINITY};
  for (Vec2 start : samples.Lowest()) {
    const SurfacePoint found = ProjectFrom(surface, point, start);
    if (found.distance < lowest.distance) lowest = found;
  }
  if (lowest.distance < solutions.Nearest() - 1e-9) solutions.Add(lowest.uv);
  return std::move(solutions).Sorted();
}

SurfacePoint ProjectFrom(const Surface& surface, Vec3 point, Vec2 start) {
  const Vec2 uv = LowestFrom(surface, point, Clamp(start, surface.domain()));
  return {uv, Distance(surface.Point(uv), point)};
}

}  // namespace kvn::kernel
