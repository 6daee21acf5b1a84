// A border with holes as one closed line, or several where holes part it.
#pragma once

#include <span>
#include <vector>

#include "kernel/tessellation/plane_grid.h"

namespace kvn::kernel {

// Bridges tie the holes to the outer border. They have to come from right to left, by their rightmost points.
class BorderRing {
 public:
  // Both are numbers of points; the second is how many corners there will be.
  BorderRing(const std::vector<gp_XY>& points, const std::vector<int>& outer, size_t corners);

  // A hole begins with its rightmost point. It may touch what is there already. False if it lies outside.
  bool TakeIn(std::vector<int> hole, bool may_touch);
  std::vector<std::vector<int>> Lines() const;

 private:
  struct Corner {
    int point, before, after;
  };
  const gp_XY& At(int corner) const { return points_[corners_[corner].point]; }
  const gp_XY& Before(int corner) const { return At(corners_[corner].before); }
  const gp_XY& After(int corner) const { return At(corners_[corner].after); }
  void Insert(int corner, std::span<const int> points);
  void Part(int corner, int other);
  int OpenCorner(const gp_XY& at, const gp_XY& to) const;
  int SeenFrom(const gp_XY& point) const;

  const std::vector<gp_XY>& points_;
  std::vector<Corner> corners_;
  PlaneGrid sides_;  // each under the number of the corner where it begins
};

}  // namespace kvn::kernel
