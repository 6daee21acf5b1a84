// Faces that are nothing but triangles.
#pragma once

#include <TopoDS_Face.hxx>
#include <vector>

#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/exact_hidden_surface.h"

namespace kvn::kernel::creo {

// Of a quilt that has no others: most come from scans and from files of others. Throws Unreadable.
TopoDS_Face FaceOfTriangles(const Field& quilt);

// Between the borders of a face whose surface or edges can't be built. Seen from where it looks to, the first one runs
// clockwise, and holes the other way. Throws Unreadable.
TopoDS_Face FaceBetween(const std::vector<std::vector<SurfacePoint>>& borders, bool follows_normal);

}  // namespace kvn::kernel::creo
