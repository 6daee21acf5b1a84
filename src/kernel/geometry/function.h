// Functions of one parameter and mappings of space that curves are defined with.
#pragma once

#include <vector>

#include "kernel/geometry/taylor.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

class Function1D : public Of<Object, Kind::Function1D> {
 public:
  virtual Taylor operator()(const Taylor& t) const = 0;
  double operator()(double t) const { return (*this)(Taylor::Constant(t, 0)).c[0]; }
  // Of its fastest wave, in radians for each unit of t; 0 when it has none.
  virtual double AngularSpeed() const { return 0; }
};

// Cuts what turns at a speed into pieces of a quarter turn at most, and tells where. Throws GeometryError when there
// would be no end to them.
std::vector<double> QuarterTurns(double angular_speed, Interval interval);

// c0 + c1 t + c2 t^2 + ...
class Function1DPolynomial final : public Of<Function1D, Kind::Function1DPolynomial> {
 public:
  std::vector<double> coefficients;

  using Function1D::operator();
  Taylor operator()(const Taylor& t) const override;
};

// amplitude * cos(phase + frequency * t) + offset
class Function1DTrigonometric final : public Of<Function1D, Kind::Function1DTrigonometric> {
 public:
  double amplitude = 1, phase = 0, frequency = 1, offset = 0;

  using Function1D::operator();
  Taylor operator()(const Taylor& t) const override;
  double AngularSpeed() const override { return std::abs(frequency); }
};

class Function1DFraction final : public Of<Function1D, Kind::Function1DFraction> {
 public:
  Ref<Function1D> numerator, denominator;

  using Function1D::operator();
  Taylor operator()(const Taylor& t) const override;
  double AngularSpeed() const override { return std::max(numerator->AngularSpeed(), denominator->AngularSpeed()); }
};

// amplitude * atan(a * cos(phase + frequency * t)) + offset
class Function1DArctanCos final : public Of<Function1D, Kind::Function1DArctanCos> {
 public:
  double a = 1, amplitude = 1, frequency = 1, phase = 0, offset = 0;

  using Function1D::operator();
  Taylor operator()(const Taylor& t) const override;
  double AngularSpeed() const override { return std::abs(frequency); }
};

// The sum of coefficient * function; one coefficient more than functions is a constant.
class Function1DCombination final : public Of<Function1D, Kind::Function1DCombination> {
 public:
  std::vector<Ref<Function1D>> functions;
  std::vector<double> coefficients;

  using Function1D::operator();
  Taylor operator()(const Taylor& t) const override;
  double AngularSpeed() const override;
};

class Function3D : public Of<Object, Kind::Function3D> {
 public:
  virtual Taylor3 operator()(const Taylor3& p) const = 0;
};

// rows * p + vector
class Function3DLinear final : public Of<Function3D, Kind::Function3DLinear> {
 public:
  Vec3 rows[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  Vec3 vector;

  Taylor3 operator()(const Taylor3& p) const override;
};

// Kept as the source system gave it. What it computes isn't known: a call throws GeometryError.
class Function3DNonLinear final : public Of<Function3D, Kind::Function3DNonLinear> {
 public:
  Ref<Function3D> left, right;
  double value = 0;

  Taylor3 operator()(const Taylor3& p) const override;
};

}  // namespace kvn::kernel
