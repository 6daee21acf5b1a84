// What the triangles of a displayed body tell of its exact one: where each face is, and along which points its edges run.
#pragma once

#include <array>
#include <cstdint>
#include <gp_XYZ.hxx>
#include <vector>

#include "kernel/formats/catia/displayed.h"

namespace kvn::kernel::catia {

struct Outline {
  struct Face {
    gp_XYZ normal = {};                                   // of a plane
    std::vector<std::array<uint32_t, 3>> triangles = {};  // counterclockwise, seen from outside
  };
  using Way = std::vector<uint32_t>;  // at least two points

  std::vector<gp_XYZ> points;
  std::vector<Face> faces;
  std::vector<Way> edges;
  size_t geometry = 0;  // where that of the body begins in its stream
  double size = 0;      // the largest coordinate: all are single floats, and the less exact the larger they are
};
// Throws Unreadable.
Outline OutlineOf(const DisplayedBody& body);

// What somebody has typed, rather than the float that is nearest to it.
double Meant(float value);
gp_XYZ Meant(const gp_XYZ& point);

}  // namespace kvn::kernel::catia
