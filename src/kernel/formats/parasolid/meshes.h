// Faces that are triangles in a transmit file.
#pragma once

#include <TopoDS_Face.hxx>

#include "kernel/formats/parasolid/transmission.h"

namespace kvn::kernel::parasolid {

bool IsMesh(const Node& surface);

// A face without surface, whose triangles look where those of the mesh do, or the other way. Throws Unreadable.
TopoDS_Face MeshFace(const Node& mesh, double metre, bool is_reversed);

}  // namespace kvn::kernel::parasolid
