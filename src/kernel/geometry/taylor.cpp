#include "kernel/geometry/taylor.h"

#include <algorithm>

#include "kernel/geometry/error.h"

namespace kvn::kernel {
namespace {

// Every term of these series follows from the terms before it.
template <class Term>
Taylor Series(int order, double first, Term&& term) {
  Taylor result{order, {first}};
  for (int k = 1; k <= order; ++k) result.c[k] = term(result.c, k);
  return result;
}

// The sum of (factor of i) * a[i] * b[k - i] for i in from .. to.
template <class Factor>
double Convolve(const double* a, const double* b, int k, int from, int to, Factor&& factor) {
  double sum = 0;
  for (int i = from; i <= to; ++i) sum += factor(i) * a[i] * b[k - i];
  return sum;
}

constexpr auto kOne = [](int) { return 1.0; };
constexpr auto kIndex = [](int i) { return static_cast<double>(i); };

void SinCos(const Taylor& a, Taylor& sin, Taylor& cos) {
  sin = {a.order, {std::sin(a.c[0])}};
  cos = {a.order, {std::cos(a.c[0])}};
  for (int k = 1; k <= a.order; ++k) {
    sin.c[k] = Convolve(a.c, cos.c, k, 1, k, kIndex) / k;
    cos.c[k] = -Convolve(a.c, sin.c, k, 1, k, kIndex) / k;
  }
}

}  // namespace

Taylor Taylor::Constant(double value, int order) { return {order, {value}}; }

Taylor Taylor::Variable(double value, int order) { return {order, {value, order > 0 ? 1.0 : 0.0}}; }

Taylor Taylor::Derived() const {
  return Series(order - 1, c[1], [this](const double*, int k) { return (k + 1) * c[k + 1]; });
}

Taylor operator+(const Taylor& a, const Taylor& b) {
  return Series(std::min(a.order, b.order), a.c[0] + b.c[0], [&](const double*, int k) { return a.c[k] + b.c[k]; });
}
Taylor operator-(const Taylor& a, const Taylor& b) { return a + b * -1; }
Taylor operator*(const Taylor& a, const Taylor& b) {
  return Series(std::min(a.order, b.order), a.c[0] * b.c[0],
                [&](const double*, int k) { return Convolve(a.c, b.c, k, 0, k, kOne); });
}
Taylor operator/(const Taylor& a, const Taylor& b) {
  if (b.c[0] == 0) throw GeometryError("division by zero");
  return Series(std::min(a.order, b.order), a.c[0] / b.c[0],
                [&](const double* c, int k) { return (a.c[k] - Convolve(b.c, c, k, 1, k, kOne)) / b.c[0]; });
}
Taylor operator+(const Taylor& a, double b) {
  Taylor result = a;
  result.c[0] += b;
  return result;
}
Taylor operator*(const Taylor& a, double b) {
  return Series(a.order, a.c[0] * b, [&](const double*, int k) { return a.c[k] * b; });
}

Taylor Power(const Taylor& a, double exponent) {
  if (!(a.c[0] > 0)) throw GeometryError("power of a number that isn't positive");
  return Series(a.order, std::pow(a.c[0], exponent), [&](const double* c, int k) {
    return Convolve(a.c, c, k, 1, k, [&](int i) { return i * exponent - (k - i); }) / (k * a.c[0]);
  });
}

Taylor Cos(const Taylor& a) {
  Taylor sin, cos;
  SinCos(a, sin, cos);
  return cos;
}

Taylor Sin(const Taylor& a) {
  Taylor sin, cos;
  SinCos(a, sin, cos);
  return sin;
}

Taylor Atan(const Taylor& a) {
  const Taylor d = a * a + 1;
  return Series(a.order, std::atan(a.c[0]), [&](const double* c, int k) {
    return (k * a.c[k] - Convolve(c, d.c, k, 1, k - 1, kIndex)) / (k * d.c[0]);
  });
}

Taylor3 Taylor3::Constant(Vec3 value, int order) {
  return {Taylor::Constant(value.x, order), Taylor::Constant(value.y, order), Taylor::Constant(value.z, order)};
}

Taylor3 Taylor3::FromDerivatives(const Vec3* derivatives, int order) {
  Taylor3 result{{order}, {order}, {order}};
  double factorial = 1;
  for (int k = 0; k <= order; ++k) {
    factorial *= std::max(k, 1);
    result.x.c[k] = derivatives[k].x / factorial;
    result.y.c[k] = derivatives[k].y / factorial;
    result.z.c[k] = derivatives[k].z / factorial;
  }
  return result;
}

void Taylor3::CopyDerivatives(Vec3* out) const {
  double factorial = 1;
  for (int k = 0; k <= x.order; ++k) {
    factorial *= std::max(k, 1);
    out[k] = Vec3{x.c[k], y.c[k], z.c[k]} * factorial;
  }
}

Taylor3 operator+(const Taylor3& a, const Taylor3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
Taylor3 operator*(const Taylor3& a, const Taylor& b) { return {a.x * b, a.y * b, a.z * b}; }
Taylor3 operator*(Vec3 a, const Taylor& b) { return {b * a.x, b * a.y, b * a.z}; }
Taylor Dot(const Taylor3& a, const Taylor3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
Taylor3 Cross(const Taylor3& a, const Taylor3& b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
Taylor3 Normalized(const Taylor3& a) { return a * Power(Dot(a, a), -0.5); }

}  // namespace kvn::kernel
