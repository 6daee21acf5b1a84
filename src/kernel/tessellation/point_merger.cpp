#include "kernel/tessellation/point_merger.h"

#include <bit>

namespace kvn::kernel {
namespace {

constexpr uint32_t kNone = 0xffffffff;
// Large against the tolerance, so that few points have to be looked for in the neighbouring cells too; small enough
// that a cell can never hold many different points.
constexpr double kCellPerTolerance = 8;

bool IsFinite(Vec3 v) { return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z); }

Vec3 Floor(Vec3 v) { return {std::floor(v.x), std::floor(v.y), std::floor(v.z)}; }

}  // namespace

PointMerger::PointMerger(double tolerance, size_t expected)
    : tolerance_(tolerance),
      cells_per_unit_(1 / (tolerance * kCellPerTolerance)),
      slots_(std::bit_ceil(std::max<size_t>(expected, 16)), kNone) {
  points_.reserve(expected);
  next_.reserve(expected);
}

uint32_t PointMerger::Add(Vec3 point) {
  const auto number = static_cast<uint32_t>(points_.size());
  const Vec3 cell = CellOf(point);
  if (!IsFinite(cell)) {  // coincides with nothing, and would only be in the way of others
    points_.push_back(point);
    next_.push_back(kNone);
    return number;
  }
  if (const uint32_t found = Find(point, cell); found != kNone) return found;
  if (points_.size() >= slots_.size()) Grow();
  uint32_t& slot = slots_[SlotOf(cell)];
  points_.push_back(point);
  next_.push_back(slot);
  slot = number;
  return number;
}

Vec3 PointMerger::CellOf(Vec3 point) const { return tolerance_ == 0 ? point : Floor(point * cells_per_unit_); }

uint32_t PointMerger::Find(Vec3 point, Vec3 cell) const {
  uint32_t found = FindIn(cell, point);
  if (tolerance_ == 0) return found;
  // A point near the border of its cell may coincide with one of the next cell.
  const auto step = [](double inside) {
    return inside < 1 / kCellPerTolerance ? -1. : inside > 1 - 1 / kCellPerTolerance ? 1. : 0.;
  };
  const Vec3 inside = point * cells_per_unit_ - cell;
  const double x = step(inside.x), y = step(inside.y), z = step(inside.z);
  for (int i = 1; i < 8 && found == kNone; ++i) {
    if ((i & 1 && !x) || (i & 2 && !y) || (i & 4 && !z)) continue;
    found = FindIn(cell + Vec3{i & 1 ? x : 0, i & 2 ? y : 0, i & 4 ? z : 0}, point);
  }
  return found;
}

uint32_t PointMerger::FindIn(Vec3 cell, Vec3 point) const {
  for (uint32_t i = slots_[SlotOf(cell)]; i != kNone; i = next_[i]) {
    const Vec3 d = points_[i] - point;
    if (Dot(d, d) <= tolerance_ * tolerance_) return i;
  }
  return kNone;
}

size_t PointMerger::SlotOf(Vec3 cell) const {
  uint64_t hash = 0;
  for (double value : {cell.x + 0.0, cell.y + 0.0, cell.z + 0.0}) {  // no negative zero
    hash = (hash ^ std::bit_cast<uint64_t>(value)) * 0x9e3779b97f4a7c15;
    hash ^= hash >> 32;
  }
  return hash & (slots_.size() - 1);
}

void PointMerger::Grow() {
  slots_.assign(slots_.size() * 2, kNone);
  for (uint32_t i = 0; i < points_.size(); ++i) {
    const Vec3 cell = CellOf(points_[i]);
    if (!IsFinite(cell)) continue;
    uint32_t& slot = slots_[SlotOf(cell)];
    next_[i] = slot;
    slot = i;
  }
}

}  // namespace kvn::kernel
