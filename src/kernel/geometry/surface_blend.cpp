// Fillets that a rolling ball leaves between two surfaces: arcs about the way of its centre.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/surface_query.h"

namespace kvn::kernel {
namespace {

constexpr int kNodes = 5;

// Where the ball touches, seen from its centre.
struct Arc {
  Vec3 centre, start, end;
};

// The point at a share of the way round, and its derivatives.
void GoRound(const Arc& arc, double share, int order, Vec3* results) {
  const double angle = std::acos(std::clamp(Dot(Normalized(arc.start), Normalized(arc.end)), -1.0, 1.0));
  if (angle > std::numbers::pi - 1e-6) throw GeometryError("a fillet between opposite points has no certain side");
  std::fill_n(results, order + 1, Vec3());
  if (angle < 1e-7) {  // the ball touches both surfaces at one point
    results[0] = arc.start * (1 - share) + arc.end * share;
    if (order > 0) results[1] = arc.end - arc.start;
  } else {
    for (int i = 0; i <= order; ++i) {
      const double factor = std::pow(angle, i) / std::sin(angle), turn = i * std::numbers::pi / 2;
      results[i] = arc.start * (i % 2 ? -factor : factor) * std::sin((1 - share) * angle + turn) +
                   arc.end * factor * std::sin(share * angle + turn);
    }
  }
  results[0] += arc.centre;
}

// What the values at some places have to be multiplied by so that their sum is the value, the first and the second
// derivative at 0 of the polynomial through them.
void FindWeights(const double (&x)[kNodes], double (&weights)[3][kNodes]) {
  for (int i = 0; i < kNodes; ++i) {
    double product[3] = {1, 0, 0};  // of (t - x[k]) / (x[i] - x[k]), as a polynomial in t
    for (int k = 0; k < kNodes; ++k) {
      if (k == i) continue;
      const double scale = 1 / (x[i] - x[k]);
      for (int power = 2; power >= 0; --power)
        product[power] = ((power > 0 ? product[power - 1] : 0) - product[power] * x[k]) * scale;
    }
    for (int order = 0; order < 3; ++order) weights[order][i] = product[order] * (order == 2 ? 2 : 1);
  }
}

// The arcs run along one direction, and are known within the range only; a whole one covers the interval across.
template <class ArcAt>
void EvaluateArcs(ArcAt&& arc_at, Vec2 uv, Direction direction, Interval range, Interval across, int order,
                  Vec3* results) {
  if (order > 2) throw GeometryError("a fillet has no more than two derivatives");
  const double along = direction == Direction::U ? uv.x : uv.y;
  const double share = ((direction == Direction::U ? uv.y : uv.x) - across.min) / across.Length();
  const int n = order + 1;
  const auto result = [&](int by_along, int by_share) -> Vec3& {
    return direction == Direction::U ? results[by_along * n + by_share] : results[by_share * n + by_along];
  };
  Vec3 round[3];
  const auto go_round = [&](const Arc& arc) {
    GoRound(arc, share, order, round);
    for (int j = 1; j < n; ++j) round[j] = round[j] * std::pow(across.Length(), -j);
  };
  go_round(arc_at(along));
  for (int j = 0; j < n; ++j) result(0, j) = round[j];
  if (order == 0) return;
  const double step = range.Length() * 1e-3;
  const double first = std::clamp(along - 2 * step, range.min, std::max(range.min, range.max - 4 * step));
  double places[kNodes], weights[3][kNodes];
  for (int i = 0; i < kNodes; ++i) places[i] = first + i * step - along;
  FindWeights(places, weights);
  for (int i = 1; i < n; ++i)
    for (int j = 0; j < n; ++j) result(i, j) = {};
  for (int node = 0; node < kNodes; ++node) {
    go_round(arc_at(along + places[node]));
    for (int i = 1; i < n; ++i)
      for (int j = 0; j < n; ++j) result(i, j) += round[j] * weights[i][node];
  }
}

// Where a ball around the centre touches: on the surface, or where that ends before, on its border.
Vec3 ContactOf(const Object* surface, const Object* border, Vec3 centre, double radius) {
  const double wanted = std::abs(radius), slack = 1e-3 * wanted;
  if (const auto* touched = As<Surface>(surface))
    for (const SurfacePoint& foot : Project(*touched, centre))
      if (wanted == 0 || std::abs(foot.distance - wanted) <= slack) return touched->Point(foot.uv) - centre;
  if (const auto* curve = As<Curve>(border))
    for (const CurvePoint& foot : Project(*curve, centre))
      if (wanted == 0 || std::abs(foot.distance - wanted) <= slack) return curve->Point(foot.parameter) - centre;
  throw GeometryError("a rolling ball doesn't touch its surface");
}

// Quintic from one section to the next.
Vec3 Between(const Vec3 (&point)[2], const Vec3 (&tangent)[2], const Vec3 (&second)[2], double s, double length) {
  const double s3 = s * s * s, s4 = s3 * s, s5 = s4 * s, end = 10 * s3 - 15 * s4 + 6 * s5;
  return point[0] * (1 - end) + point[1] * end +
         (tangent[0] * (s - 6 * s3 + 8 * s4 - 3 * s5) + tangent[1] * (7 * s4 - 4 * s3 - 3 * s5)) * length +
         (second[0] * (s * s - 3 * s3 + 3 * s4 - s5) + second[1] * (s3 - 2 * s4 + s5)) * (length * length / 2);
}

// Systems differ in which parameter runs along: it has the interval of the centre.
Direction AlongOf(const Domain& domain, Interval centre) {
  const auto difference = [&](Interval interval) { return std::abs(interval.Length() - centre.Length()); };
  return difference(domain.v) < difference(domain.u) ? Direction::V : Direction::U;
}

}  // namespace

void SurfaceBlend02::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const auto* const centre = As<Curve>(parts[4].get());
  if (!centre) throw GeometryError("a fillet has no centre");
  const Domain domain = parameterization()(this->domain());
  const Direction direction = AlongOf(domain, centre->interval());
  const auto arc_at = [&](double along) {
    const Vec3 point = centre->Point(along);
    return Arc{point, ContactOf(parts[0].get(), parts[1].get(), point, radius1),
               ContactOf(parts[2].get(), parts[3].get(), point, radius2)};
  };
  EvaluateArcs(arc_at, uv, direction, Along(direction, domain), Along(Other(direction), domain), order, results);
}

std::vector<double> SurfaceBlend02::DefinitionBreaks(Direction direction, Interval part) const {
  const auto* const centre = As<Curve>(parts[4].get());
  const bool is_along = centre && direction == AlongOf(parameterization()(domain()), centre->interval());
  return is_along ? centre->Breaks(part) : std::vector<double>();
}

bool SurfaceBlend03::IsSound() const {
  const size_t n = parameters.size();
  return multiplicities.size() == n && angles.size() == n && angle_derivatives.size() == n &&
         angle_second_derivatives.size() == n && points.size() == 3 * n && tangents.size() == 3 * n &&
         second_derivatives.size() == 3 * n;
}

void SurfaceBlend03::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  if (parameters.size() < 2 || !std::ranges::is_sorted(parameters, std::less_equal<>()))
    throw GeometryError("a fillet has no ascending sections");
  const auto arc_at = [&](double along) {
    const auto after = std::upper_bound(parameters.begin() + 1, parameters.end() - 1, along);
    const size_t i = after - parameters.begin() - 1;
    const double length = parameters[i + 1] - parameters[i], s = (along - parameters[i]) / length;
    Vec3 lines[3];
    for (size_t k = 0; k < 3; ++k) {
      const size_t a = 3 * i + k, b = a + 3;
      lines[k] = Between({points[a], points[b]}, {tangents[a], tangents[b]},
                         {second_derivatives[a], second_derivatives[b]}, s, length);
    }
    const Arc arc{lines[2], lines[0] - lines[2], lines[1] - lines[2]};
    const double radius = kernel::Length(arc.start);
    if (std::abs(radius - kernel::Length(arc.end)) > 0.01 * radius) throw GeometryError("a fillet isn't round");
    return arc;
  };
  const Interval across{0, rail2_parameter != 0 ? rail2_parameter : 1};
  EvaluateArcs(arc_at, uv, Direction::U, {parameters.front(), parameters.back()}, across, order, results);
}

std::vector<double> SurfaceBlend03::DefinitionBreaks(Direction direction, Interval) const {
  return direction == Direction::U ? parameters : std::vector<double>();
}

}  // namespace kvn::kernel
