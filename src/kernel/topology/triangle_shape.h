// A mesh for those who want exact bodies only: each triangle becomes a plane face.
#pragma once

#include <TopoDS_Shape.hxx>

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

// Where it stands: a solid where the triangles close, else a shell; null for a mesh without triangles.
TopoDS_Shape ShapeOfTriangles(const Tessellation3D& mesh, const Matrix4x4& placement);

}  // namespace kvn::kernel
