// A mesh for those who want exact bodies only: each triangle becomes a plane face.
#pragma once

#include <TopoDS_Face.hxx>
#include <vector>

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

// Where it stands: a solid where the triangles close, else a shell; null for a mesh without triangles. Faces get that of
// each triangle, null for one without height.
TopoDS_Shape ShapeOfTriangles(const Tessellation3D& mesh, const Matrix4x4& placement, std::vector<TopoDS_Face>& faces);

}  // namespace kvn::kernel
