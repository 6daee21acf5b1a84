// Finds points that coincide, in time that grows with their number.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

// Of the size of a mesh: faces that meet may have computed their common points each for itself.
constexpr double kSamePlace = 1e-7;

class PointMerger {
 public:
  // A tolerance of 0 merges equal points only.
  explicit PointMerger(double tolerance, size_t expected = 0);

  // The number of the point: that of an earlier one within the tolerance, or a new one.
  uint32_t Add(Vec3 point);
  const std::vector<Vec3>& points() const { return points_; }

 private:
  Vec3 CellOf(Vec3 point) const;
  uint32_t Find(Vec3 point, Vec3 cell) const;
  uint32_t FindIn(Vec3 cell, Vec3 point) const;
  size_t SlotOf(Vec3 cell) const;
  void Grow();

  double tolerance_, cells_per_unit_;
  std::vector<Vec3> points_;
  std::vector<uint32_t> next_;   // point of the same slot
  std::vector<uint32_t> slots_;  // first point; a power of two of them
};

}  // namespace kvn::kernel
