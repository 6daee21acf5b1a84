#include <bit>

#include "kernel/formats/prc/compressed_body.h"

namespace kvn::kernel::prc {

namespace {

std::vector<uint32_t> Multiplicities(ShortNumbers& s, uint32_t count, int degree) {
  const int width = std::bit_width(static_cast<unsigned>(degree + 1));  // enough for degree + 1
  std::vector<uint32_t> multiplicities;
  uint32_t last = 1;
  for (; count > 0; --count) {
    if (!s.bits.Bit()) last = static_cast<uint32_t>(s.bits.Bits(degree ? width : 2));
    multiplicities.push_back(last);
  }
  return multiplicities;
}

uint32_t KnotCount(const std::vector<uint32_t>& multiplicities) {
  uint32_t count = 0;
  for (const uint32_t multiplicity : multiplicities) count += multiplicity;
  return count;
}

// The knots between 0 and 1. Some writers store them, others the steps from one to the next.
std::vector<double> DistinctKnots(ShortNumbers& s, size_t count) {
  std::vector<double> knots(count);
  for (size_t i = 0; i < count; ++i) knots[i] = static_cast<double>(i) / static_cast<double>(count - 1);
  if (s.bits.Bit()) return knots;
  const bool is_free = s.bits.Bit(), is_evenly_spaced = !is_free && s.bits.Bit();
  const uint64_t width = s.bits.Bits(6);
  std::vector<double> stored(is_evenly_spaced ? 2 : count - 2);
  for (double& value : stored)
    value = width > 30 ? s.bits.Double() : s.Signed(width + 1, 2.0 / static_cast<double>(uint64_t{1} << width));
  if (is_evenly_spaced && count > 3) {
    const double first = stored[0], last = stored[1];
    stored.resize(count - 2);
    for (size_t i = 0; i < stored.size(); ++i)
      stored[i] = first + (last - first) * static_cast<double>(i) / static_cast<double>(stored.size() - 1);
  }
  const auto ascends = [&] {
    double before = 0;
    for (const double value : stored) {
      if (value <= before || value >= 1) return false;
      before = value;
    }
    return true;
  };
  if (!ascends()) {
    double sum = 0;
    for (double& value : stored) value = sum += value;
  }
  if (stored.size() == count - 2 && ascends()) std::copy(stored.begin(), stored.end(), knots.begin() + 1);
  return knots;
}

std::vector<double> Repeated(const std::vector<double>& knots, const std::vector<uint32_t>& multiplicities) {
  std::vector<double> all;
  for (size_t i = 0; i < knots.size(); ++i) all.insert(all.end(), multiplicities[i], knots[i]);
  return all;
}

// A control point from its three neighbours and a stored correction.
Vec3 InnerPoint(ShortNumbers& s, Vec3 corner, Vec3 before_v, Vec3 before_u, uint64_t width, double unit) {
  const Vec3 u = before_v - corner, v = before_u - corner, base = corner + u + v;
  const uint64_t kind = s.bits.Bits(2);
  const double x = kind >= 2 ? s.Signed(width, unit) : 0, y = kind >= 2 ? s.Signed(width, unit) : 0;
  const double z = kind & 1 ? s.Signed(width, unit) : 0;
  if (kind == 0) return base;
  if (kind == 3) return base + Vec3{x, y, z};
  const Vec3 normal = Normalized(Cross(u, v)), along = Normalized(u);
  return kind == 1 ? base + normal * z : base + along * x + Cross(normal, along) * y;
}

}  // namespace

Ref<SurfaceNurbs> ReadCompressedNurbs(In& in, double tolerance) {
  ShortNumbers s(in);
  auto surface = Make<SurfaceNurbs>();
  surface->u_degree = static_cast<int>(s.bits.Bits(5)), surface->v_degree = static_cast<int>(s.bits.Bits(5));
  const auto u_stored = static_cast<uint32_t>(s.bits.Bits(16));
  const auto u_multiplicities = Multiplicities(s, u_stored, surface->u_degree);
  const auto v_stored = static_cast<uint32_t>(s.bits.Bits(16));
  const auto v_multiplicities = Multiplicities(s, v_stored, surface->v_degree);
  s.bits.Bits(2);  // closed in u, in v
  const int64_t u_count = int64_t{KnotCount(u_multiplicities)} - surface->u_degree - 1;
  const int64_t v_count = int64_t{KnotCount(v_multiplicities)} - surface->v_degree - 1;
  if (u_stored < 2 || v_stored < 2 || u_count < 2 || v_count < 2) throw Unreadable{"poles of a spline"};
  constexpr int64_t kMostPoints = 1'000'000;
  if (u_count > kMostPoints / v_count || static_cast<size_t>(u_count * v_count) > s.bits.BitsLeft())
    throw Unreadable{"poles of a spline"};

  const double unit = tolerance / 5;
  const uint64_t border_width = s.bits.Bits(20) + 1, width = s.bits.Bits(20) + 1;
  std::vector<Vec3>& points = surface->control_points;
  points.resize(static_cast<size_t>(u_count * v_count));
  const auto at = [&](int64_t i, int64_t j) -> Vec3& { return points[static_cast<size_t>(i * v_count + j)]; };
  at(0, 0) = s.Vector();
  for (int64_t j = 1; j < v_count; ++j) at(0, j) = at(0, j - 1) + s.Vector(border_width, unit);
  for (int64_t i = 1; i < u_count; ++i) at(i, 0) = at(i - 1, 0) + s.Vector(border_width, unit);
  for (int64_t i = 1; i < u_count; ++i)
    for (int64_t j = 1; j < v_count; ++j)
      at(i, j) = InnerPoint(s, at(i - 1, j - 1), at(i, j - 1), at(i - 1, j), width, unit);
  surface->u_knots = Repeated(DistinctKnots(s, u_stored), u_multiplicities);
  surface->v_knots = Repeated(DistinctKnots(s, v_stored), v_multiplicities);

  if (s.bits.Bit()) {
    const uint64_t weight_width = s.bits.Bits(6);
    const double weight_unit = weight_width <= 30 ? s.bits.Double() : 0;
    for (size_t i = 0; i < points.size(); ++i)
      surface->weights.push_back(weight_width <= 30 ? s.Signed(weight_width + 1, weight_unit) : s.bits.Double());
  }
  Complete(surface, [&] { surface->TrimToDefinition(); });
  return surface;
}

}  // namespace kvn::kernel::prc
