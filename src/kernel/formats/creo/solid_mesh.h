// Surfaces that are nothing but triangles: most come from scans and from files of others.
#pragma once

#include <TopoDS_Face.hxx>

#include "kernel/formats/creo/data.h"

namespace kvn::kernel::creo {

// A face without a surface. Throws Unreadable.
TopoDS_Face FaceOfTriangles(const Field& quilt);

}  // namespace kvn::kernel::creo
