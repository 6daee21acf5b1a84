// Which faces of one model lie on the other. Triangles close to a triangle are cut out of it; what is left was moved,
// added or taken away, if the exact surfaces say so too. Nothing is sampled: no hole is too small to be found.
#pragma once

#include <span>

#include "kernel/engines/polygons.h"
#include "kernel/engines/projection.h"

namespace kvn::kernel {

class FaceComparison {
 public:
  struct Face {
    uint32_t item, face;
    std::vector<Polygon> rest;  // where it differs: convex pieces; none for a face that matches
  };
  using Side = std::vector<Face>;  // in the order of items and faces

  FaceComparison(std::vector<PlacedMesh> before, std::vector<PlacedMesh> after, double tolerance);

  const std::vector<PlacedMesh>& items(int side) const { return exact_[side].items(); }
  std::array<Side, 2> Compare(ProgressScope& progress, int32_t units);

 private:
  void FindRest(int side, uint32_t triangle, std::span<const uint32_t> near, std::vector<Polygon>& rest) const;
  bool Differs(int side, uint32_t triangle, const Polygon& polygon, std::span<const uint32_t> near);
  Vec3 NormalAt(int side, const Projection::Place& place) const;

  Projection exact_[2];
  TriangleTree trees_[2];  // of everything on a side
  double tolerance_, sag_ = 0;
};

}  // namespace kvn::kernel
