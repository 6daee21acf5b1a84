// Truncated power series: a value together with its derivatives by one parameter. A formula written with them yields
// the derivatives of whatever it computes, of any order up to kMaxDerivatives.
#pragma once

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

constexpr int kMaxDerivatives = 6;

struct Taylor {
  int order = 0;
  double c[kMaxDerivatives + 1] = {};  // c[i] = i-th derivative / i!

  static Taylor Constant(double value, int order);
  static Taylor Variable(double value, int order);  // the parameter itself

  Taylor Derived() const;  // one order less
};

Taylor operator+(const Taylor& a, const Taylor& b);
Taylor operator-(const Taylor& a, const Taylor& b);
Taylor operator*(const Taylor& a, const Taylor& b);
Taylor operator/(const Taylor& a, const Taylor& b);  // throws GeometryError when b is zero
Taylor operator+(const Taylor& a, double b);
Taylor operator*(const Taylor& a, double b);
Taylor Power(const Taylor& a, double exponent);  // a > 0, else throws GeometryError
Taylor Cos(const Taylor& a);
Taylor Sin(const Taylor& a);
Taylor Atan(const Taylor& a);

struct Taylor3 {
  Taylor x, y, z;

  static Taylor3 Constant(Vec3 value, int order);
  static Taylor3 FromDerivatives(const Vec3* derivatives, int order);
  void CopyDerivatives(Vec3* out) const;
  Taylor3 Derived() const { return {x.Derived(), y.Derived(), z.Derived()}; }
};

Taylor3 operator+(const Taylor3& a, const Taylor3& b);
Taylor3 operator*(const Taylor3& a, const Taylor& b);
Taylor3 operator*(Vec3 a, const Taylor& b);
Taylor Dot(const Taylor3& a, const Taylor3& b);
Taylor3 Cross(const Taylor3& a, const Taylor3& b);
Taylor3 Normalized(const Taylor3& a);  // throws GeometryError for a null vector

}  // namespace kvn::kernel
