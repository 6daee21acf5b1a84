// What vertices have: points, and perhaps normals, colours and texture points.
#pragma once

#include "kernel/formats/jt/packets.h"

namespace kvn::kernel::jt {

struct VertexValues {
  std::vector<float> points, normals;  // x, y, z of each
  std::vector<float> colors;           // red, green, blue, alpha of each, up to 1
  std::vector<float> texture_points;   // u, v of each
};

// The shapes of version 8: strips of triangles, polylines, polygons or points.
struct Strips {
  Integers starts;    // of each strip among the vertices, and the end of the last
  Integers vertices;  // their places among the values, of which there are as many of each kind
  VertexValues values;
};
Strips ReadStrips(Bytes& in);

// What a shape has, by the bits that tell it from version 9 on.
enum Binding : uint64_t {
  BoundPoints = 0x7,
  BoundNormals = 0x8,
  BoundColors = 0x30,
  BoundFlags = 0x40,
  BoundTexturePoints = 0xf00,  // of the first layer, and so on for seven more
};
VertexValues ReadVertexValues(Bytes& in, uint64_t bindings);

}  // namespace kvn::kernel::jt
