#include "kernel/formats/catia/exact_splines.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace kvn::kernel::catia {

size_t SplineBasis::Poles() const {
  const std::vector<int>& times = knots.multiplicities;
  const int count = std::accumulate(times.begin(), times.end(), -degree - 1);
  if (count <= 0) throw Unreadable{"spline without poles"};
  return count;
}

std::vector<double> ReadKnots(ObjectReader& in, uint32_t count) {
  constexpr uint8_t kBeginsAtFirst = 4;
  const auto head = in.Get<uint8_t>();
  if (!(head & kBeginsAtFirst) && !in.Is(ExactObject::Form::Numbered)) in.Whole();
  std::vector<double> knots = in.Doubles(count);
  if (knots.size() < 2 || std::ranges::adjacent_find(knots, std::greater_equal()) != knots.end())
    throw Unreadable{"knots that don't rise"};
  return knots;
}

SplineBasis ReadBasis(ObjectReader& in) {
  constexpr uint32_t kSmoothest = 5, kMost = 25;  // those of degree 5 are smooth to the second derivative
  const bool is_numbered = in.Is(ExactObject::Form::Numbered);
  const uint32_t degree = in.Whole();
  if (degree < 1 || degree > kMost) throw Unreadable{"degree of a spline"};
  if (is_numbered) in.Pass(2);
  const uint32_t count = in.Whole();
  SplineBasis basis{static_cast<int>(degree), {ReadKnots(in, count), {}}};
  std::vector<int>& times = basis.knots.multiplicities;
  times.assign(count, degree == kSmoothest ? 3 : 1);
  times.front() = times.back() = basis.degree + 1;
  if (is_numbered)
    for (int& one : times) one = static_cast<int>(std::min(in.Whole(), degree + 1));
  return basis;
}

}  // namespace kvn::kernel::catia
