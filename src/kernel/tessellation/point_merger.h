// Finds points that coincide, in time that grows with their number.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class PointMerger {
 public:
  explicit PointMerger(double tolerance, size_t expected = 0);

  // The number of the point: that of an earlier one within the tolerance, or a new one.
  uint32_t Add(Vec3 point);
  const std::vector<Vec3>& points() const { return points_; }

 private:
  uint32_t FindIn(Vec3 cell, Vec3 point) const;
  size_t SlotOf(Vec3 cell) const;
  void Grow();

  double tolerance_, cell_size_;
  std::vector<Vec3> points_;
  std::vector<uint32_t> next_;   // point of the same slot
  std::vector<uint32_t> slots_;  // first point; a power of two of them
};

}  // namespace kvn::kernel
