// Meshes of entities.
#pragma once

#include "kernel/formats/rhino/chunk.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel::rhino {

inline constexpr Id kMesh = "4ED7D4E4-E947-11d3-BFE5-0010830122F0"_id;

SceneMesh ReadMesh(Record& record);

// Two triangles, or one where the last two corners are the same: along the shorter diagonal.
void AddQuadrangle(const uint32_t (&corners)[4], SceneMesh& mesh);

}  // namespace kvn::kernel::rhino
