#include "kernel/geometry/bspline.h"

#include <algorithm>
#include <cassert>
#include <cmath>

namespace kvn::kernel {
namespace {

// The span that is not empty and holds t: knots[span] <= t < knots[span + 1].
size_t FindSpan(std::span<const double> knots, int degree, double t) {
  const auto first = knots.begin() + degree, last = knots.end() - degree - 1;
  const auto next = t >= *last ? std::lower_bound(first, last, *last) : std::upper_bound(first, last, t);
  return next == first ? std::upper_bound(first, last, *first) - knots.begin() - 1 : next - knots.begin() - 1;
}

}  // namespace

bool AreKnotsSound(std::span<const double> knots, int degree, size_t points) {
  if (degree < 1 || degree > kMaxDegree || points <= static_cast<size_t>(degree) || knots.size() != points + degree + 1)
    return false;
  if (!std::all_of(knots.begin(), knots.end(), [](double knot) { return std::isfinite(knot); })) return false;
  if (!std::is_sorted(knots.begin(), knots.end()) || KnotRange(knots, degree).Length() <= 0) return false;
  // A knot that occurs more than degree times tears the spline apart; at the ends it may once more.
  for (size_t i = 1; i + degree + 1 < knots.size(); ++i) {
    if (knots[i] == knots[i + degree]) return false;
  }
  return true;
}

Basis::Basis(std::span<const double> knots, int degree, double t, int order) : degree_(degree) {
  assert(order <= kMaxOrder);
  const size_t span = FindSpan(knots, degree, t);
  first_ = span - degree;
  for (int k = 0; k <= order; ++k) {
    double* const f = &values_[k * (degree + 1)];
    std::fill_n(f, degree + 1, 0.0);
    if (k > degree) continue;
    f[0] = 1;
    // From degree q - 1 to q, in place and from the back: first raised as values, then k times as derivatives.
    for (int q = 1; q <= degree; ++q) {
      for (int i = q; i >= 0; --i) {
        const double* const u = &knots[span - q + i];
        const double left = i > 0 ? f[i - 1] / (u[q] - u[0]) : 0;
        const double right = i < q ? f[i] / (u[q + 1] - u[1]) : 0;
        f[i] = q <= degree - k ? (t - u[0]) * left + (u[q + 1] - t) * right : q * (left - right);
      }
    }
  }
}

}  // namespace kvn::kernel
