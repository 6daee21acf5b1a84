/*
 * Narrows a spline surface down to the spans that matter for a point, by bounds taken from control
 * points. Both searches start with one block of all spans and halve it until single spans are
 * left. WithFeet drops blocks where the way to the point can't be perpendicular to the surface,
 * while FromTheNearest opens the block with the least possible distance first. The bounds are wide
 * rather than tight, so a span stays in when in doubt. The surface is kept by reference and has to
 * outlive the search.
 */
#include "kernel/geometry/spline_spans.h"

#include <algorithm>
#include <cmath>
#include <queue>

namespace kvn::kernel {
namespace {

// All values that something may have.
struct Range {
  // Begins inside out, so that the first value added sets both ends.
  double min = INFINITY, max = -INFINITY;
  void Add(double value) { min = std::min(min, value), max = std::max(max, value); }
  bool HoldsZero(double slack) const { return min <= slack && max >= -slack; }
};
Range operator+(Range a, Range b) { return {a.min + b.min, a.max + b.max}; }
// The least result takes the largest b: [1, 2] - [0, 5] is [-4, 2].
Range operator-(Range a, Range b) { return {a.min - b.max, a.max - b.min}; }
Range operator*(Range a, Range b) {
  // Signs decide which ends give the extremes, so all four are tried: [-1, 2] * [-3, 1] is [-6,
  // 3].
  const auto [min, max] = std::minmax({a.min * b.min, a.min * b.max, a.max * b.min, a.max * b.max});
  return {min, max};
}
double Largest(Range range) { return std::max(std::abs(range.min), std::abs(range.max)); }

struct VectorRange {
  Range x, y, z;
  void Add(Vec3 v) { x.Add(v.x), y.Add(v.y), z.Add(v.z); }
};
VectorRange operator+(const VectorRange& a, Vec3 b) {
  return {a.x + Range{b.x, b.x}, a.y + Range{b.y, b.y}, a.z + Range{b.z, b.z}};
}
VectorRange operator-(const VectorRange& a, const VectorRange& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
VectorRange operator*(const VectorRange& a, Range b) { return {a.x * b, a.y * b, a.z * b}; }
Range Dot(const VectorRange& a, const VectorRange& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

}  // namespace

SplineSpans::SplineSpans(const SurfaceNurbs& surface, Vec3 point)
    : surface_(surface),
      point_(point),
      u_(SpansOf(surface.u_knots, surface.u_degree, surface.domain().u)),
      v_(SpansOf(surface.v_knots, surface.v_degree, surface.domain().v)) {}

std::vector<SplineSpans::Span> SplineSpans::SpansOf(const std::vector<double>& knots, int degree, Interval domain) {
  std::vector<Span> spans;
  // The span from knot i to the next depends on control points i - degree to i. With degree 3 and
  // knots 0, 0, 0, 0, 1, 2, 2, 2, 2, i is 3 and 4, and the first points are 0 and 1.
  for (size_t i = degree; i + degree + 1 < knots.size(); ++i) {
    const Interval common{std::max(knots[i], domain.min), std::min(knots[i + 1], domain.max)};
    // Repeated knots and parts outside the domain leave nothing, so the index of a span isn't that
    // of its control points.
    if (common.min < common.max) spans.push_back({i - degree, common});
  }
  return spans;
}

std::array<SplineSpans::Block, 2> SplineSpans::Halves(const Block& block) const {
  Block first = block, second = block;
  // Halves the longer side, so both halves hold spans as long as the block has more than one.
  if (block.u_end - block.u_begin > block.v_end - block.v_begin)
    first.u_end = second.u_begin = (block.u_begin + block.u_end) / 2;
  else first.v_end = second.v_begin = (block.v_begin + block.v_end) / 2;
  return {first, second};
}

// The distance from the point to the box around the control points of the block, which the surface
// can't undercut while weights are positive.
double SplineSpans::LeastDistance(const Block& block) const {
  VectorRange way;
  const size_t columns = surface_.VCount();
  for (size_t i = u_[block.u_begin].first; i <= u_[block.u_end - 1].first + surface_.u_degree; ++i)
    for (size_t j = v_[block.v_begin].first; j <= v_[block.v_end - 1].first + surface_.v_degree; ++j)
      way.Add(surface_.control_points[i * columns + j] - point_);
  // How far 0 lies outside the range: 2 for [2, 5] and for [-5, -2], 0 for [-1, 4].
  const auto outside = [](Range range) { return std::max({range.min, -range.max, 0.0}); };
  return Length(Vec3{outside(way.x), outside(way.y), outside(way.z)});
}

// The derivative by u of a rational spline is (Au - S wu) / w, where A is its numerator and w the weight. Counted from
// somewhere near, S is small and the weights matter little.
bool SplineSpans::MayHoldFeet(const Block& block) const {
  const size_t columns = surface_.VCount(), u_first = u_[block.u_begin].first, v_first = v_[block.v_begin].first,
               u_last = u_[block.u_end - 1].first + surface_.u_degree,
               v_last = v_[block.v_end - 1].first + surface_.v_degree;
  const Vec3 near = surface_.control_points[(u_first + u_last) / 2 * columns + (v_first + v_last) / 2];
  const bool is_rational = !surface_.weights.empty();
  const auto weight_at = [&](size_t at) { return is_rational ? surface_.weights[at] : 1; };
  const auto numerator_at = [&](size_t at) { return (surface_.control_points[at] - near) * weight_at(at); };
  // The factor that turns the difference of neighbouring control points into a control point of
  // the derivative. Where knots coincide there is none, and 0 avoids the division.
  const auto slope = [](const std::vector<double>& knots, int degree, size_t i) {
    const double length = knots[i + degree + 1] - knots[i + 1];
    return length > 0 ? degree / length : 0;
  };
  VectorRange place, along_u, along_v;
  Range weight_u, weight_v;
  for (size_t i = u_first; i <= u_last; ++i) {
    const double u_slope = i < u_last ? slope(surface_.u_knots, surface_.u_degree, i) : 0;
    for (size_t j = v_first; j <= v_last; ++j) {
      const size_t at = i * columns + j;
      const double v_slope = j < v_last ? slope(surface_.v_knots, surface_.v_degree, j) : 0;
      const Vec3 here = numerator_at(at);
      place.Add(surface_.control_points[at] - near);
      if (i < u_last) along_u.Add((numerator_at(at + columns) - here) * u_slope);
      if (j < v_last) along_v.Add((numerator_at(at + 1) - here) * v_slope);
      if (!is_rational) continue;
      if (i < u_last) weight_u.Add((weight_at(at + columns) - weight_at(at)) * u_slope);
      if (j < v_last) weight_v.Add((weight_at(at + 1) - weight_at(at)) * v_slope);
    }
  }
  const VectorRange way = place + (near - point_);
  const auto may_vanish = [&](const VectorRange& derivative, Range weight_derivative) {
    // The division by w is left out: a positive weight doesn't change whether the product can be
    // 0.
    const Range product = Dot(way, is_rational ? derivative - place * weight_derivative : derivative);
    // The slack keeps rounding from ruling out a foot at the very edge of the range.
    return product.HoldsZero(1e-9 * Largest(product));
  };
  // A foot needs both products to vanish, so one that can't rules out the block.
  return may_vanish(along_u, weight_u) && may_vanish(along_v, weight_v);
}

std::vector<Domain> SplineSpans::WithFeet() const {
  constexpr size_t kSmall = 8;  // larger blocks are too bent to be ruled out
  std::vector<Domain> spans;
  std::vector<Block> open{{0, u_.size(), 0, v_.size()}};
  while (!open.empty()) {
    const Block block = open.back();
    open.pop_back();
    const bool is_small = block.u_end - block.u_begin <= kSmall && block.v_end - block.v_begin <= kSmall;
    if (is_small && !MayHoldFeet(block)) continue;
    // Larger blocks come here untested and are just halved.
    if (block.IsSpan()) spans.push_back(DomainOf(block));
    else
      for (const Block& half : Halves(block)) open.push_back(half);
  }
  return spans;
}

void SplineSpans::FromTheNearest(const std::function<double(const Domain&)>& look) const {
  // The queue puts the greatest on top, so the comparison is turned around to have the nearest
  // there.
  const auto is_farther = [](const Block& a, const Block& b) { return a.nearest > b.nearest; };
  std::priority_queue<Block, std::vector<Block>, decltype(is_farther)> open(is_farther);
  open.push({0, u_.size(), 0, v_.size()});
  double found = INFINITY;
  // The top has the least bound of all open blocks, so once it isn't below what was found, none of
  // the others is.
  while (!open.empty() && open.top().nearest < found) {
    const Block block = open.top();
    open.pop();
    if (block.IsSpan()) {
      found = look(DomainOf(block));
      continue;
    }
    for (Block half : Halves(block)) {
      half.nearest = LeastDistance(half);
      open.push(half);
    }
  }
}

}  // namespace kvn::kernel
