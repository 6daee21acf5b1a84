// Points, ranges, placements and matrices: plain values.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>

namespace kvn::kernel {

struct Vec2 {
  double x = 0, y = 0;
  bool operator==(const Vec2&) const = default;
};
constexpr Vec2 operator+(Vec2 a, Vec2 b) { return {a.x + b.x, a.y + b.y}; }
constexpr Vec2 operator-(Vec2 a, Vec2 b) { return {a.x - b.x, a.y - b.y}; }
constexpr Vec2 operator*(Vec2 a, double s) { return {a.x * s, a.y * s}; }

struct Vec3 {
  double x = 0, y = 0, z = 0;
  bool operator==(const Vec3&) const = default;
  Vec3& operator+=(Vec3 b) { return x += b.x, y += b.y, z += b.z, *this; }
};
constexpr Vec3 operator+(Vec3 a, Vec3 b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr Vec3 operator-(Vec3 a, Vec3 b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr Vec3 operator-(Vec3 a) { return {-a.x, -a.y, -a.z}; }
constexpr Vec3 operator*(Vec3 a, double s) { return {a.x * s, a.y * s, a.z * s}; }
constexpr double Dot(Vec3 a, Vec3 b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr Vec3 Cross(Vec3 a, Vec3 b) { return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x}; }
inline double Length(Vec3 a) { return std::sqrt(Dot(a, a)); }
inline double Distance(Vec3 a, Vec3 b) { return Length(a - b); }
// The null vector stays null.
inline Vec3 Normalized(Vec3 a) {
  const double length = Length(a);
  return length > 0 ? a * (1 / length) : a;
}

struct Interval {
  double min = 0, max = 0;
  bool operator==(const Interval&) const = default;
  constexpr bool IsEmpty() const { return !(max >= min); }
  constexpr double Length() const { return max - min; }
};

// A rectangle of surface parameters.
struct Domain {
  Interval u, v;
  bool operator==(const Domain&) const = default;
  constexpr bool IsEmpty() const { return u.IsEmpty() || v.IsEmpty(); }
};

// Empty until it is extended.
struct Box {
  Vec3 min{std::numeric_limits<double>::max(), std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
  Vec3 max = -min;
  bool operator==(const Box&) const = default;
  bool IsEmpty() const { return min.x > max.x || min.y > max.y || min.z > max.z; }
  void Extend(Vec3 p) {
    min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
    max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
  }
  void Extend(const Box& box) {
    if (!box.IsEmpty()) Extend(box.min), Extend(box.max);
  }
  bool Contains(const Box& box) const {
    return box.IsEmpty() || (min.x <= box.min.x && min.y <= box.min.y && min.z <= box.min.z && max.x >= box.max.x &&
                             max.y >= box.max.y && max.z >= box.max.z);
  }
  double Diagonal() const { return IsEmpty() ? 0 : Distance(min, max); }
};

// A right-handed frame; the Z axis follows from X and Y.
struct Placement {
  Vec3 origin, x{1, 0, 0}, y{0, 1, 0};
  bool operator==(const Placement&) const = default;
  Vec3 Z() const { return Cross(x, y); }
};

// A placement with a scale along each of its axes. A negative scale of Z makes the mirrored, left-handed frames.
struct Frame {
  Placement placement;
  Vec3 scale{1, 1, 1};
  bool operator==(const Frame&) const = default;
  bool IsIdentity() const { return *this == Frame(); }
  Vec3 TransformVector(Vec3 v) const {
    return placement.x * (v.x * scale.x) + placement.y * (v.y * scale.y) + placement.Z() * (v.z * scale.z);
  }
  Vec3 TransformPoint(Vec3 p) const { return placement.origin + TransformVector(p); }
};

// A linear change of one parameter, a * t + b, such as from what a curve or surface shows to what its definition uses.
struct ParameterMap {
  double a = 1, b = 0;
  bool operator==(const ParameterMap&) const = default;
  constexpr double operator()(double t) const { return a * t + b; }
  constexpr Interval operator()(Interval i) const {
    return a < 0 ? Interval{(*this)(i.max), (*this)(i.min)} : Interval{(*this)(i.min), (*this)(i.max)};
  }
  constexpr ParameterMap Inverse() const { return {1 / a, -b / a}; }
  // First this one, then the next.
  constexpr ParameterMap Then(ParameterMap next) const { return {next.a * a, next.a * b + next.b}; }
};

// Sixteen coefficients for row vectors: rows 0 to 2 are the images of the axes, row 3 the translation.
struct Matrix4x4 {
  std::array<double, 16> m{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

  Matrix4x4() = default;
  explicit Matrix4x4(const std::array<double, 16>& coefficients) : m(coefficients) {}
  explicit Matrix4x4(const Placement& p, Vec3 scale = {1, 1, 1});
  explicit Matrix4x4(const Frame& frame) : Matrix4x4(frame.placement, frame.scale) {}

  bool operator==(const Matrix4x4&) const = default;
  bool IsIdentity() const { return *this == Matrix4x4(); }
  Vec3 AxisScales() const;
  Vec3 TransformPoint(Vec3 p) const;
  Vec3 TransformVector(Vec3 v) const;  // without the translation
  Vec3 TransformNormal(Vec3 n) const;  // of a surface that is transformed; of unit length, still pointing outwards
  Box TransformBox(const Box& box) const;
  double Determinant() const;  // of the axes: negative when it mirrors
  Matrix4x4 Inverse() const;   // the identity where there is none
  // The factor by which it scales everything; nothing when it stretches or shears.
  std::optional<double> UniformScale() const;
};
// First a, then b.
Matrix4x4 operator*(const Matrix4x4& a, const Matrix4x4& b);

}  // namespace kvn::kernel
