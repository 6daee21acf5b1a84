#pragma once

#include <vector>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

// Points of a surface and its first derivatives at all crossings of some parameters; v runs fastest. Much faster than
// one by one where the surface is a spline.
struct SurfaceSample {
  Vec3 point, du, dv;
};
std::vector<SurfaceSample> SampleGrid(const Surface& surface, const std::vector<double>& u,
                                      const std::vector<double>& v);

// The limits of a direction and its breaks, with each span in between cut evenly: into so many parts in all, and at
// least three for each span.
std::vector<double> TicksOf(const Surface& surface, Direction direction, int parts);

}  // namespace kvn::kernel
