// Loops as they lie in the parameters of their surface.
#pragma once

#include "kernel/topology/topology.h"

namespace kvn::kernel {

// The parameters of a point on a plane.
Vec2 OnPlane(const Surface& plane, Vec3 point);

class Outline {
 public:
  explicit Outline(const Face& face);

  // Positive when the loop runs counter-clockwise. 0 when it can't be had.
  double AreaOf(const Loop& loop);
  // A rectangle around the loop, not always the smallest; empty when it can't be had.
  Domain RangeOf(const Loop& loop);

 private:
  // On a plane, where UV curves are rare, the curve in space does as well.
  struct Source {
    const Curve* curve = nullptr;
    Interval range;
    bool in_space = false, backwards = false;
  };
  Source SourceOf(const CoEdge& coedge) const;
  Vec2 ToUv(Vec3 point, bool in_space) const;
  void Trace(const Loop& loop);

  const Surface& surface_;
  bool is_plane_;
  std::vector<Vec2> corners_;
};

}  // namespace kvn::kernel
