/*
 * Evaluates functions of one parameter, and linear mappings of space, on Taylor values, so that
 * derivatives come out together with the value. Fractions and combinations call the functions they
 * hold and join the results. The angular speed of a function is what QuarterTurns needs to cut an
 * interval.
 */
#include "kernel/geometry/function.h"

#include <numbers>

#include "kernel/geometry/error.h"

namespace kvn::kernel {

std::vector<double> QuarterTurns(double angular_speed, Interval interval) {
  constexpr double kMost = 100'000;
  // A speed of 1 over 0 to 2 pi gives 4 pieces, so 3 cuts; the ends aren't among them. The 1e-9
  // keeps a rounding error from adding a fifth piece.
  const double count = std::ceil(angular_speed * interval.Length() / (std::numbers::pi / 2) - 1e-9);
  // Put this way round, the test also stops NaN.
  if (!(count <= kMost)) throw GeometryError("a curve that winds without end");
  std::vector<double> cuts;
  for (int i = 1; i < count; ++i) cuts.push_back(interval.min + interval.Length() * i / count);
  return cuts;
}

Taylor Function1DPolynomial::operator()(const Taylor& t) const {
  Taylor result = Taylor::Constant(0, t.order);
  // Highest power first: {1, 2, 3} becomes ((0 t + 3) t + 2) t + 1. No coefficients give 0.
  for (auto c = coefficients.rbegin(); c != coefficients.rend(); ++c) result = result * t + *c;
  return result;
}

Taylor Function1DTrigonometric::operator()(const Taylor& t) const {
  return Cos(t * frequency + phase) * amplitude + offset;
}

Taylor Function1DFraction::operator()(const Taylor& t) const { return (*numerator)(t) / (*denominator)(t); }

Taylor Function1DArctanCos::operator()(const Taylor& t) const {
  return Atan(Cos(t * frequency + phase) * a) * amplitude + offset;
}

Taylor Function1DCombination::operator()(const Taylor& t) const {
  // Source systems may leave coefficients out: those are -1.
  const auto coefficient = [this](size_t i) { return i < coefficients.size() ? coefficients[i] : -1.0; };
  Taylor result = Taylor::Constant(coefficient(functions.size()), t.order);
  for (size_t i = 0; i < functions.size(); ++i) result = result + (*functions[i])(t)*coefficient(i);
  return result;
}

double Function1DCombination::AngularSpeed() const {
  double fastest = 0;
  // The greatest, not the sum: cuts fine enough for the fastest wave do for the slower ones.
  for (const auto& function : functions) fastest = std::max(fastest, function->AngularSpeed());
  return fastest;
}

Taylor3 Function3DLinear::operator()(const Taylor3& p) const {
  const auto row = [&](Vec3 r, double offset) { return p.x * r.x + p.y * r.y + p.z * r.z + offset; };
  return {row(rows[0], vector.x), row(rows[1], vector.y), row(rows[2], vector.z)};
}

Taylor3 Function3DNonLinear::operator()(const Taylor3&) const {
  throw GeometryError("a non-linear mapping can't be computed");
}

}  // namespace kvn::kernel
