// Triangles as version 9 and later store them: one polygon after the other, each told by how it hangs together with
// those before. That takes a few bits for each, but the whole has to be closed, and no edge may have more than two
// sides. So open borders get covers that nobody sees, and where more meet, the pieces come apart.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace kvn::kernel::jt {

struct MeshTriangle {
  std::array<uint32_t, 3> points;   // counter-clockwise, three different ones
  std::array<uint32_t, 3> records;  // of what else the corners have
  int32_t face;
};

struct PackedMesh {
  // Numbers of polygons around each point, told apart by what is known there already.
  std::array<std::vector<int32_t>, 8> degrees;
  std::vector<int32_t> sizes, faces;  // of each polygon
  std::vector<uint16_t> flags;
  // Which polygons around a point begin a new record.
  std::array<std::vector<uint64_t>, 8> masks;
  std::vector<uint32_t> long_masks;  // around points with more than 64 of them
  // Where the walk meets itself: how far back the point is among those that are open, and where around it.
  std::vector<int32_t> met_points, met_places;

  std::vector<uint32_t> points, records;  // of the input, in the order in which the file has them
};

PackedMesh PackMesh(std::span<const MeshTriangle> triangles);

}  // namespace kvn::kernel::jt
