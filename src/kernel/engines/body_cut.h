// An exact body cut by planes: only the faces that meet them are made anew. For kernel sources only.
#pragma once

#include <BRepTools_History.hxx>
#include <TopoDS_Shape.hxx>

#include "kernel/engines/cut_mesh.h"

namespace kvn::kernel {

// What stays of a body, closed where that is closed; null when nothing does. The mesh is that of the body: it tells which
// faces and edges the planes meet, and in which order. Throws GeometryError or Unreadable when that doesn't lead to a
// whole body.
TopoDS_Shape CutByPlanes(const BrepData& body, const PartMesh& mesh, const CutPlanes& planes,
                         BRepTools_History& history);

}  // namespace kvn::kernel
