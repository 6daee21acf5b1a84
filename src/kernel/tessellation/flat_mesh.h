// A mesh as one list of points with their normals and one list of triangles: what simple formats and hosts want.
#pragma once

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

struct FlatMesh {
  std::vector<double> points;  // x, y, z of each
  std::vector<float> normals;  // likewise, at the same positions
  std::vector<float> texture_coordinates;
  std::vector<uint32_t> indexes;                         // positions of x, three for each triangle, face after face
  std::vector<uint32_t> texture_indexes;                 // positions of u, for those faces that have them
  std::vector<uint32_t> face_sizes, face_texture_sizes;  // how many of the indexes belong to each face
  std::vector<uint16_t> face_styles;                     // none when no face has a style of its own
};

// Nothing when the mesh is malformed.
std::optional<FlatMesh> Flatten(const Tessellation3D& mesh);

}  // namespace kvn::kernel
