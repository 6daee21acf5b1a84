// Whether the meshes of a model are closed and well-shaped.
#pragma once

#include <cstdint>

namespace kvn::kernel {

class ModelFile;

struct MeshFlaws {
  uint32_t free_edges = 0;      // of one triangle only, within a body
  uint32_t thin_triangles = 0;  // hardly more than a line
};

// Meshes that were deferred are made. The borders of open bodies are free edges too, unless only solids are looked at.
MeshFlaws FindMeshFlaws(const ModelFile& model, bool solids_only);

}  // namespace kvn::kernel
