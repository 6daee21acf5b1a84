#pragma once

#include <kvnlibs/mesh.h>

#include "kernel/model/items.h"

namespace kvn {

// Fills the structure, whose size has been checked, with the item's mesh: placed by its coordinate system, then by the
// placement. Refuses items that have no mesh.
void GetMesh(kernel::RepresentationItem& item, const kernel::Matrix4x4& placement, KVNMeshData& data);

// Frees what the above has allocated.
void ReleaseMesh(KVNMeshData& data);

}  // namespace kvn
