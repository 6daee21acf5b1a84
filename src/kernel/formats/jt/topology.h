// Meshes of version 9 and later: polygons that were walked one after the other, each told by how it hangs together with
// those before.
#pragma once

#include "kernel/formats/jt/packets.h"

namespace kvn::kernel::jt {

struct Polygons {
  struct Polygon {
    uint32_t first_corner, size;
    int32_t group;  // the face of the part that it belongs to
  };
  struct Corner {
    uint32_t point, attribute;  // the latter for what vertices have beside the point; kNoIndex for nothing
  };
  std::vector<Polygon> polygons;
  std::vector<Corner> corners;
};

Polygons ReadPolygons(Bytes& in);

}  // namespace kvn::kernel::jt
