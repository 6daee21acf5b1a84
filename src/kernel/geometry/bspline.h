// B-spline basis functions, for curves and surfaces alike.
#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

constexpr int kMaxDegree = 25;

// Knots of a spline: ascending, each as often as its multiplicity, points + degree + 1 of them.
bool AreKnotsSound(std::span<const double> knots, int degree, size_t points);

// Where the basis functions add up to one: the range of the spline's parameter.
inline Interval KnotRange(std::span<const double> knots, int degree) {
  return {knots[degree], knots[knots.size() - degree - 1]};
}

// The functions that aren't zero at t: they belong to the points first .. first + degree. Outside the range the first
// or last span goes on. Nothing is allocated.
class Basis {
 public:
  Basis(std::span<const double> knots, int degree, double t, int order);
  size_t first() const { return first_; }
  // The k-th derivative of number i.
  double operator()(int k, int i) const { return values_[k * (degree_ + 1) + i]; }

 private:
  static constexpr int kMaxOrder = 6;
  int degree_;
  size_t first_;
  std::array<double, (kMaxOrder + 1) * (kMaxDegree + 1)> values_;
};

// A point times its weight, and the weight: what rational splines add up.
struct Weighted {
  Vec3 point;
  double weight = 0;
  void Add(const Weighted& other, double factor) {
    point += other.point * factor;
    weight += other.weight * factor;
  }
};

}  // namespace kvn::kernel
