// Surfaces computed from the points of another one.
#include <algorithm>
#include <cmath>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {
namespace {

constexpr int kMaxCount = (Surface::kMaxOrder + 1) * (Surface::kMaxOrder + 1);

// A truncated power series in u and v: what Taylor is for one parameter. c[i * (order + 1) + j] belongs to u^i v^j.
struct Series {
  int order;
  double c[kMaxCount] = {};

  explicit Series(int order, double value = 0) : order(order), c{value} {}
  int n() const { return order + 1; }

  // Without its value: what is left vanishes when it is raised to the power 2 * order + 1.
  Series Increment() const {
    Series result = *this;
    result.c[0] = 0;
    return result;
  }
};

Series operator+(Series a, const Series& b) {
  for (int i = 0; i < a.n() * a.n(); ++i) a.c[i] += b.c[i];
  return a;
}
Series operator*(Series a, double factor) {
  for (int i = 0; i < a.n() * a.n(); ++i) a.c[i] *= factor;
  return a;
}
Series operator*(const Series& a, const Series& b) {
  const int n = a.n();
  Series result(a.order);
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j) {
      if (const double factor = a.c[i * n + j]; factor != 0) {
        for (int k = 0; i + k < n; ++k) {
          for (int l = 0; j + l < n; ++l) result.c[(i + k) * n + j + l] += factor * b.c[k * n + l];
        }
      }
    }
  }
  return result;
}

// The sum of term(k) * a^k over all powers of an increment.
template <class Term>
Series Sum(const Series& increment, Term&& term) {
  Series sum(increment.order, term(0)), power(increment.order, 1);
  for (int k = 1; k <= 2 * increment.order; ++k) {
    power = power * increment;
    sum = sum + power * term(k);
  }
  return sum;
}

Series InverseRoot(const Series& a) {
  double binomial = 1;
  return Sum(a.Increment() * (1 / a.c[0]), [&](int k) { return k == 0 ? 1 : binomial *= (0.5 - k) / k; }) *
         (1 / std::sqrt(a.c[0]));
}
Series Cos(const Series& a) {
  double factorial = 1;
  return Sum(a.Increment(),
             [&](int k) { return std::cos(a.c[0] + k * std::acos(0.0)) / (factorial *= std::max(k, 1)); });
}
Series Sin(const Series& a) { return Cos(a + Series(a.order, -std::acos(0.0))); }

struct Series3 {
  Series x, y, z;

  // Derived i more times by u and j by v than the point: reads (order + i, order + j) of a larger table of derivatives.
  Series3(const Vec3* derivatives, int table_order, int order, int i = 0, int j = 0) : x(order), y(order), z(order) {
    double k_factorial = 1;
    for (int k = 0; k <= order; ++k, k_factorial *= k) {
      double factorial = k_factorial;
      for (int l = 0; l <= order; ++l, factorial *= l) {
        const Vec3 d = derivatives[(k + i) * (table_order + 1) + l + j] * (1 / factorial);
        const int at = k * (order + 1) + l;
        x.c[at] = d.x, y.c[at] = d.y, z.c[at] = d.z;
      }
    }
  }
  Series3(Series x, Series y, Series z) : x(x), y(y), z(z) {}

  void CopyDerivatives(Vec3* out) const {
    double k_factorial = 1;
    for (int k = 0; k <= x.order; ++k, k_factorial *= k) {
      double factorial = k_factorial;
      for (int l = 0; l <= x.order; ++l, factorial *= l) {
        const int at = k * x.n() + l;
        out[at] = Vec3{x.c[at], y.c[at], z.c[at]} * factorial;
      }
    }
  }
};

Series3 operator+(const Series3& a, const Series3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
Series3 operator*(const Series3& a, const Series& b) { return {a.x * b, a.y * b, a.z * b}; }
Series Dot(const Series3& a, const Series3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
Series3 Cross(const Series3& a, const Series3& b) {
  return {a.y * b.z + a.z * b.y * -1, a.z * b.x + a.x * b.z * -1, a.x * b.y + a.y * b.x * -1};
}

}  // namespace

bool SurfaceOffset::IsSound() const { return base && std::isfinite(distance); }

void SurfaceOffset::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  if (order == 0) {
    results[0] = base->Point(uv) + base->Normal(uv) * distance;
    return;
  }
  Vec3 d[kMaxCount];
  base->Evaluate(uv, order + 1, d);
  const Series3 point(d, order + 1, order), du(d, order + 1, order, 1, 0), dv(d, order + 1, order, 0, 1);
  const Series3 normal = Cross(du, dv);
  const Series square = Dot(normal, normal);
  if (!(square.c[0] > 0)) throw GeometryError("An offset surface has no derivatives where its base has no normal");
  (point + normal * (InverseRoot(square) * distance)).CopyDerivatives(results);
}

Surface::Extent SurfaceOffset::DefinitionExtent(Direction direction) const { return ExtentOf(*base, direction); }

bool SurfaceCylindrical::IsSound() const { return !!base; }

void SurfaceCylindrical::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  Vec3 d[kMaxCount];
  base->Evaluate(uv, order, d);
  const Series3 p(d, order, order);  // radius, angle, height
  Series3(p.x * Cos(p.y), p.x * Sin(p.y), p.z).CopyDerivatives(results);
}

Surface::Extent SurfaceCylindrical::DefinitionExtent(Direction direction) const { return ExtentOf(*base, direction); }

bool SurfaceTransform::IsSound() const { return base && function; }

void SurfaceTransform::EvaluateDefinition(Vec2 uv, int order, Vec3* results) const {
  const auto* const linear = As<Function3DLinear>(function.get());
  if (!linear) throw GeometryError("It isn't known what this function computes");
  base->Evaluate(uv, order, results);
  for (int i = 0; i < (order + 1) * (order + 1); ++i) {
    const Vec3 p = results[i];
    results[i] = {Dot(linear->rows[0], p), Dot(linear->rows[1], p), Dot(linear->rows[2], p)};
  }
  results[0] += linear->vector;
}

Surface::Extent SurfaceTransform::DefinitionExtent(Direction direction) const { return ExtentOf(*base, direction); }

}  // namespace kvn::kernel
