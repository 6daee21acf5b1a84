/*
 * Keeps points as single floats beside an origin and gets full coordinates back by adding it.
 * Where all points are set at once, the origin is chosen from their box before the first offset is
 * stored, because an offset means nothing without the origin it was taken from.
 */
#include "kernel/tessellation/tessellation.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {
namespace {

void Append(std::vector<float>& coordinates, Vec3 offset) {
  for (const double value : {offset.x, offset.y, offset.z}) coordinates.push_back(static_cast<float>(value));
}

}  // namespace

uint32_t PointTessellation::AddPoint(Vec3 point) {
  // The offset counts from the present origin, so a later change of that would move the points
  // stored before.
  const auto index = static_cast<uint32_t>(coordinates.size());
  Append(coordinates, point - origin);
  return index;
}

void PointTessellation::SetPoints(std::span<const Vec3> points) {
  Box box;
  for (const Vec3& point : points) box.Extend(point);
  origin = OriginFor(box);
  coordinates.clear();
  coordinates.reserve(3 * points.size());
  for (const Vec3& point : points) Append(coordinates, point - origin);
}

std::vector<double> Tessellation::Coordinates() const {
  // CoordinateCount sizes the buffer that CopyCoordinates fills, so overrides of the two must
  // agree.
  std::vector<double> values(CoordinateCount());
  CopyCoordinates(values.data());
  return values;
}

void PointTessellation::CopyCoordinates(double* to) const {
  const double from[] = {origin.x, origin.y, origin.z};
  for (size_t i = 0; i < coordinates.size(); ++i) to[i] = from[i % 3] + coordinates[i];
}

void PointTessellation::SetCoordinates(std::span<const double> values) {
  Box box;
  for (size_t i = 0; i + 2 < values.size(); i += 3) box.Extend(Vec3{values[i], values[i + 1], values[i + 2]});
  origin = OriginFor(box);
  const double from[] = {origin.x, origin.y, origin.z};
  coordinates.resize(values.size());
  for (size_t i = 0; i < values.size(); ++i) coordinates[i] = static_cast<float>(values[i] - from[i % 3]);
}

Box PointTessellation::BoundingBox() const {
  Box box;
  for (size_t i = 0; i + 2 < coordinates.size(); i += 3) box.Extend(Point(static_cast<uint32_t>(i)));
  return box;
}

// A round binary number: differences to it are exact, and single floats hold it too.
Vec3 OriginFor(const Box& box) {
  constexpr double kFar = 16, kFloatSteps = 1 << 24;
  const Vec3 middle = (box.min + box.max) * 0.5;
  const double distance = std::max({std::abs(middle.x), std::abs(middle.y), std::abs(middle.z)});
  const double size = box.Diagonal();
  // Put as a negation so that a NaN distance gives zero too.
  if (box.IsEmpty() || !(distance > kFar * size) || !std::isfinite(distance)) return {};
  // At least a 2^24th of the distance, so that the rounded middle fits the 24 bits of a float.
  // Size 3 at distance 1,000,000 gives a step of 4; a single point has size 0 and takes its step
  // from the distance.
  const double step = std::exp2(std::ceil(std::log2(std::max(size, distance / kFloatSteps))));
  const auto round = [&](double value) { return std::round(value / step) * step; };
  return {round(middle.x), round(middle.y), round(middle.z)};
}

Tessellation3D* Tessellation3D::Clone() const { return new Tessellation3D(*this); }
TessellationWire* TessellationWire::Clone() const { return new TessellationWire(*this); }
TessellationMarkup* TessellationMarkup::Clone() const { return new TessellationMarkup(*this); }

}  // namespace kvn::kernel
