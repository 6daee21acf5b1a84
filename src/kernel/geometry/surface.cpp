/*
 * Places surfaces and their parameters around a bare definition. Evaluation leads the shown
 * parameters through the map to the definition, then corrects the derivatives for the map and
 * applies scale and frame; periods, ranges and breaks are led back the other way. With a swap,
 * what is shown as U is V of the definition, and each method has to allow for that. Scale and map
 * sit in extras that exist only once one of them was needed, and a change makes new extras instead
 * of altering those in use.
 */
#include "kernel/geometry/surface.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/geometry/ends.h"

namespace kvn::kernel {
namespace {

constexpr Interval kUnlimited = Curve::kUnlimited;

// Ends that stand for infinity stay what they are.
Interval Map(const ParameterMap& map, Interval range) {
  // A negative factor turns the range around, so a missing start becomes a missing end. Under t ->
  // -t, a range from 0 without end becomes one without start up to 0.
  const double from = HasStart(range) ? map(range.min) : map.a < 0 ? kUnlimited.max : kUnlimited.min;
  const double to = HasEnd(range) ? map(range.max) : map.a < 0 ? kUnlimited.min : kUnlimited.max;
  return {std::min(from, to), std::max(from, to)};
}

bool Reaches(Interval reach, Interval wanted) {
  // Grows with the numbers, as rounding does: for [0, 1000] it is about 1e-6.
  const double slack = 1e-9 * (1 + std::abs(wanted.min) + std::abs(wanted.max));
  return (!HasStart(reach) || wanted.min >= reach.min - slack) && (!HasEnd(reach) || wanted.max <= reach.max + slack);
}

// A factor of 0 would squash all parameters into one and has no inverse.
bool IsUsable(const ParameterMap& map, Interval interval) {
  return std::isfinite(map.a) && map.a != 0 && std::isfinite(map.b) && std::isfinite(interval.min) &&
         std::isfinite(interval.max) && interval.min < interval.max;
}

}  // namespace

void Surface::set_frame(const Frame& frame) {
  placement_ = frame.placement;
  if (extras_ || frame.scale != Vec3{1, 1, 1}) extras_ = std::make_shared<Extras>(frame.scale, parameterization());
}

void Surface::SetParameterization(const UvMap& map, const Domain& domain) {
  // All checks come before the first change, so a surface that refuses stays as it was.
  if (!IsUsable(map.u, domain.u) || !IsUsable(map.v, domain.v)) throw GeometryError("These parameters make no surface");
  const Domain wanted = map(domain);
  for (Direction direction : {Direction::U, Direction::V}) {
    const Extent extent = DefinitionExtent(direction);
    // Periodic directions aren't checked, since they go around without end.
    if (extent.period == 0 && !Reaches(extent.reach, Along(direction, wanted)))
      throw GeometryError("The surface doesn't reach that far");
  }
  if (extras_ || map != UvMap()) extras_ = std::make_shared<Extras>(frame().scale, map);
  domain_ = domain;
}

void Surface::TrimToDefinition() {
  SetParameterization({}, {DefinitionExtent(Direction::U).interval, DefinitionExtent(Direction::V).interval});
}

// Results must have room for (order + 1) squared vectors. Number i * n + j is the derivative taken
// i times by u and j times by v, and number 0 is the point.
void Surface::Evaluate(Vec2 uv, int order, Vec3* results) const {
  if (order > kMaxOrder || !std::isfinite(uv.x) || !std::isfinite(uv.y))
    throw GeometryError("No such point or derivative");
  const int n = order + 1;
  if (extras_) {
    const UvMap& map = extras_->parameterization;
    EvaluateDefinition(map(uv), order, results);
    if (map.swap) {
      for (int i = 0; i < n; ++i) {
        // The definition was derived by its own u and v; a swap exchanges them, so the table is
        // mirrored.
        for (int j = 0; j < i; ++j) std::swap(results[i * n + j], results[j * n + i]);
      }
    }
    double u_factor = 1;
    // The chain rule: each derivative by u brings the factor of u once more, and likewise for v.
    // With factors 2 and 3, the mixed second derivative is multiplied by 6 and the second by u by
    // 4.
    for (int i = 0; i < n; ++i, u_factor *= map.u.a) {
      double factor = u_factor;
      for (int j = 0; j < n; ++j, factor *= map.v.a) results[i * n + j] = results[i * n + j] * factor;
    }
  } else {
    EvaluateDefinition(uv, order, results);
  }
  const Vec3 scale = extras_ ? extras_->scale : Vec3{1, 1, 1};
  const Vec3 x = placement_.x * scale.x, y = placement_.y * scale.y, z = placement_.Z() * scale.z;
  for (int i = 0; i < n * n; ++i) results[i] = x * results[i].x + y * results[i].y + z * results[i].z;
  // Only the point is moved, since derivatives don't depend on the origin.
  results[0] += placement_.origin;
}

Vec3 Surface::Normal(Vec2 uv) const {
  Vec3 first[4];
  Evaluate(uv, 1, first);
  Vec3 du = first[2], dv = first[1];
  Vec3 normal = Cross(du, dv);
  const double size = std::max(Dot(du, du), Dot(dv, dv));
  if (Length(normal) <= 1e-9 * size) {
    // A pole, or close to one: what counts is how the normal grows towards the middle of the surface.
    Vec3 d[9];
    Evaluate(uv, 2, d);
    // A billionth of the way to the middle of the domain: enough to give the direction, too little
    // to leave the place.
    const double u = ((domain_.u.min + domain_.u.max) / 2 - uv.x) * 1e-9;
    const double v = ((domain_.v.min + domain_.v.max) / 2 - uv.y) * 1e-9;
    // The change of the normal along that step, from the second derivatives: d[6] is by u twice,
    // d[4] mixed and d[2] by v twice.
    normal += Cross(d[6] * u + d[4] * v, dv) + Cross(du, d[4] * u + d[2] * v);
  }
  const double length = Length(normal);
  if (!(length > 0)) throw GeometryError("The surface has no normal here");
  return normal * (1 / length);
}

double Surface::Period(Direction direction) const {
  const UvMap map = parameterization();
  const double period = DefinitionExtent(map.swap ? Other(direction) : direction).period;
  // A larger factor goes around sooner: with a period of 6 and a factor of -2 the shown one is 3.
  // Without a period it stays 0.
  return period / std::abs(direction == Direction::U ? map.u.a : map.v.a);
}

bool Surface::IsPeriodic(Direction direction) const {
  const double period = Period(direction);
  // The domain has to cover a whole turn; half a cylinder isn't periodic, though its definition
  // is.
  return period > 0 && Along(direction, domain_).Length() >= period * (1 - 1e-9);
}

Domain Surface::DefinedDomain() const {
  const UvMap map = parameterization();
  const auto reach = [&](Direction direction) {
    const Extent extent = DefinitionExtent(direction);
    return extent.period == 0 ? extent.reach : kUnlimited;
  };
  return {Map(map.u.Inverse(), reach(map.swap ? Direction::V : Direction::U)),
          Map(map.v.Inverse(), reach(map.swap ? Direction::U : Direction::V))};
}

std::vector<double> Surface::Breaks(Direction direction, Interval part) const {
  const UvMap map = parameterization();
  const ParameterMap to_definition = direction == Direction::U ? map.u : map.v, to_shown = to_definition.Inverse();
  std::vector<double> inner = DefinitionBreaks(map.swap ? Other(direction) : direction, to_definition(part));
  // With a negative factor these come back in falling order, one reason to sort below.
  for (double& t : inner) t = to_shown(t);
  const double period = Period(direction), least = 1e-9 * part.Length();
  if (period > 0 && part.Length() > period + least) {
    if (part.Length() > 100 * period) throw GeometryError("a surface that covers itself without end");
    const std::vector<double> turns = QuarterTurns(2 * std::numbers::pi / period, part);
    inner.insert(inner.end(), turns.begin(), turns.end());
  }
  std::sort(inner.begin(), inner.end());
  std::vector<double> breaks{part.min};
  for (double t : inner) {
    // Leaves out breaks that repeat or lie too close to an end, so that no piece is without
    // length. For [0, 2] with 0, 1, 1, 2 inside, the result is 0, 1, 2.
    if (t > breaks.back() + least && t < part.max - least) breaks.push_back(t);
  }
  breaks.push_back(part.max);
  return breaks;
}

Surface::Extent Surface::ExtentOf(const Curve& curve) {
  return {curve.interval(), curve.DefinedRange(), curve.Period()};
}

Surface::Extent Surface::ExtentOf(const Surface& surface, Direction direction) {
  return {Along(direction, surface.domain()), Along(direction, surface.DefinedDomain()), surface.Period(direction)};
}

}  // namespace kvn::kernel
