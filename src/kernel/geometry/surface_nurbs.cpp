#include <algorithm>
#include <cmath>

#include "kernel/geometry/bspline.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel {
namespace {

// Derivatives of point / weight from those of both.
void Divide(const Weighted* sums, int order, Vec3* results) {
  const int n = order + 1;
  for (int k = 0; k < n; ++k) {
    for (int l = 0; l < n; ++l) {
      Vec3 value = sums[k * n + l].point;
      double k_over_i = 1;
      for (int i = 0; i <= k; k_over_i = k_over_i * (k - i) / (i + 1), ++i) {
        double factor = k_over_i;
        for (int j = 0; j <= l; factor = factor * (l - j) / (j + 1), ++j) {
          if (i + j > 0) value += results[(k - i) * n + l - j] * (-factor * sums[i * n + j].weight);
        }
      }
      results[k * n + l] = value * (1 / sums[0].weight);
    }
  }
}

}  // namespace

bool SurfaceNurbs::IsSound() const {
  const auto count = [](const std::vector<double>& knots, int degree) {
    return degree >= 1 && degree <= kMaxDegree && knots.size() > 2 * static_cast<size_t>(degree) + 1
               ? knots.size() - degree - 1
               : 0;
  };
  const size_t u_count = count(u_knots, u_degree), v_count = count(v_knots, v_degree);
  const auto is_finite = [](Vec3 p) { return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z); };
  return AreKnotsSound(u_knots, u_degree, u_count) && AreKnotsSound(v_knots, v_degree, v_count) &&
         control_points.size() == u_count * v_count &&
         std::all_of(control_points.begin(), control_points.end(), is_finite) &&
         (weights.empty() || weights.size() == control_points.size()) &&
         std::all_of(weights.begin(), weights.end(), [](double w) { return w > 0 && std::isfinite(w); });
}

void SurfaceNurbs::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const Basis u(u_knots, u_degree, uv.x, order), v(v_knots, v_degree, uv.y, order);
  const int n = order + 1;
  const size_t v_count = VCount();
  Weighted sums[(kMaxOrder + 1) * (kMaxOrder + 1)];
  for (int i = 0; i <= u_degree; ++i) {
    Weighted row[kMaxOrder + 1];
    const size_t first = (u.first() + i) * v_count + v.first();
    for (int j = 0; j <= v_degree; ++j) {
      const double weight = weights.empty() ? 1 : weights[first + j];
      const Weighted point{control_points[first + j] * weight, weight};
      for (int l = 0; l < n; ++l) row[l].Add(point, v(l, j));
    }
    for (int k = 0; k < n; ++k) {
      for (int l = 0; l < n; ++l) sums[k * n + l].Add(row[l], u(k, i));
    }
  }
  if (weights.empty()) std::transform(sums, sums + n * n, results, [](const Weighted& sum) { return sum.point; });
  else Divide(sums, order, results);
}

Surface::Extent SurfaceNurbs::DefinitionExtent(Direction direction) const {
  const bool is_u = direction == Direction::U;
  const Interval range = KnotRange(is_u ? u_knots : v_knots, is_u ? u_degree : v_degree);
  return {.interval = range, .reach = range};
}

std::vector<double> SurfaceNurbs::DefinitionBreaks(Direction direction, Interval) const {
  return direction == Direction::U ? u_knots : v_knots;
}

}  // namespace kvn::kernel
