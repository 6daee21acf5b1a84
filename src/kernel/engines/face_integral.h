// How faces spread in space, summed up exactly.
#pragma once

#include <TopoDS_Face.hxx>

#include "kernel/engines/mass_properties.h"

namespace kvn::kernel {

// What pieces of a surface or a volume add up to, as seen from a reference point.
struct MomentSum {
  double mass = 0;
  Vec3 first;
  std::array<double, 6> second{};  // in the order of Moments

  void AddSquare(Vec3 p, double mass);
  void Add(const MomentSum& other, double times);
  Moments Finish(Vec3 reference) const;
};

// Adds the area of a face, and the volume of the cone between it and the reference point. More points make the sums more
// exact, and slower. Throws GeometryError for a face without end.
void AddFace(const TopoDS_Face& face, int points, Vec3 reference, MomentSum& surface, MomentSum* volume);

}  // namespace kvn::kernel
