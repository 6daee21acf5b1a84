/*
 * Reads the degree, knots and multiplicities of a spline, and builds quintic curves from points
 * with two derivatives. ReadBasis checks degree and knots before poles are counted with them.
 * BentPoints cuts rows of numbers into the points that BentCurve takes, one for each knot.
 */
#include "kernel/formats/catia/modeller_splines.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace kvn::kernel::catia {

size_t SplineBasis::Poles() const {
  const std::vector<int>& times = knots.multiplicities;
  // Degree 5 with multiplicities 6, 3, 6 gives 15 - 6 = 9 poles.
  const int count = std::accumulate(times.begin(), times.end(), -degree - 1);
  if (count <= 0) throw Unreadable{"spline without poles"};
  return count;
}

// Newer forms leave out what is usual: that all of it is used, and how often each knot counts.
SplineBasis ReadBasis(ObjectReader& in) {
  constexpr int kSmoothest = 5, kMost = 25;  // those of degree 5 are smooth to the second derivative
  constexpr uint8_t kIsUsed = 4, kIsUsual = 8;
  SplineBasis basis;
  basis.degree = in.Whole();
  if (basis.degree < 1 || basis.degree > kMost) throw Unreadable{"degree of a spline"};
  if (in.HasNumbers()) in.Whole(), in.Whole();
  const int count = in.Whole();
  // Forms with numbers have no such byte: with 0 here they always tell the first knot, and further
  // down the multiplicities.
  const uint8_t head = in.HasNumbers() ? 0 : in.Get<uint8_t>();
  if (!(head & kIsUsed)) basis.first = in.Whole();
  std::vector<double>& values = basis.knots.values = in.Doubles(std::max(count, 0));
  if (count < 2 || std::ranges::adjacent_find(values, std::greater_equal()) != values.end())
    throw Unreadable{"knots that don't rise"};
  std::vector<int>& times = basis.knots.multiplicities;
  times.assign(count, basis.degree == kSmoothest ? 3 : 1);
  times.front() = times.back() = basis.degree + 1;
  const bool is_usual = in.Is(ModellerObject::Form::Plain) ? in.Get<uint8_t>() : head & kIsUsual;
  if (!is_usual)
    for (int& one : times) one = std::clamp(in.Whole(), 1, basis.degree + 1);
  return basis;
}

std::vector<BentPoint> BentPoints(const std::vector<double>& rows, size_t width, size_t first, size_t count) {
  // Six numbers for each of two knots make rows of 36, so this is 12. With first at 3, points
  // begin at 3 and 9, their first derivatives at 15 and 21, the second ones at 27 and 33.
  const size_t order = rows.size() / 3;
  std::vector<BentPoint> points;
  for (size_t i = first; i + count <= order; i += width) {
    const auto vector = [&](size_t at) {
      return count == 1 ? gp_XYZ(rows[at], 0, 0) : gp_XYZ(rows[at], rows[at + 1], rows[at + 2]);
    };
    points.push_back({vector(i), vector(i + order), vector(i + 2 * order)});
  }
  return points;
}

Handle(Geom_BSplineCurve) BentCurve(const std::vector<double>& knots, const std::vector<BentPoint>& points) {
  constexpr double kSame = 1e-9;  // of the whole length
  if (knots.size() < 2 || knots.size() != points.size()) throw Unreadable{"points of a spline"};
  // Of knots that nearly coincide the first one stays, with its point. Over a length of 1000 the
  // next has to be more than 1e-6 beyond the last one kept.
  std::vector<double> apart;
  std::vector<BentPoint> of_these;
  for (size_t i = 0; i < knots.size(); ++i)
    if (apart.empty() || knots[i] - apart.back() > kSame * (knots.back() - knots.front()))
      apart.push_back(knots[i]), of_these.push_back(points[i]);
  return MakeQuintics(apart, of_these);
}

}  // namespace kvn::kernel::catia
