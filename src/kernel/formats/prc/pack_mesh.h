// Triangles as chains that grow over shared edges: a fraction of the size, rounded to a tolerance.
#pragma once

#include <optional>

#include "kernel/formats/prc/fields.h"
#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel::prc {

// What follows the type code. Nothing for a mesh that can't be had like this without loss: with textures or colours of
// points, with slivers, or far larger than the tolerance. Styles and triangles stay with their faces; their outlines
// are left out. An exact mesh is one whose faces the file also has as exact geometry.
std::optional<BitWriter> PackedMesh(Saver& file, const Tessellation3D& mesh, double tolerance, bool is_exact);

}  // namespace kvn::kernel::prc
