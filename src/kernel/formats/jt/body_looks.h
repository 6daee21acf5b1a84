// Exact bodies look like the meshes that were made of them, which also know what users said.
#pragma once

#include <functional>

#include "kernel/formats/jt/graph.h"
#include "kernel/formats/jt/numbered_pieces.h"

namespace kvn::kernel::jt {

struct LookedMeshes {
  uint16_t style;
  bool is_hidden;
  const Node* teller;  // with the attributes; null without
};

// The function gives the meshes of one of them, where they lie in the part. It is only asked where not all look the same.
void PaintBodies(const std::vector<LookedMeshes>& looks, const std::function<std::vector<SceneMesh>(size_t)>& meshes_of,
                 const NumberedPieces& pieces, const std::vector<TransmittedItem>& bodies);

}  // namespace kvn::kernel::jt
