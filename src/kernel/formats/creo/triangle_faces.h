// Faces that are nothing but triangles.
#pragma once

#include <TopoDS_Face.hxx>

#include "kernel/formats/creo/data.h"

namespace kvn::kernel::creo {

// Of a quilt that has no others: most come from scans and from files of others. Throws Unreadable.
TopoDS_Face FaceOfTriangles(const Field& quilt);

}  // namespace kvn::kernel::creo
