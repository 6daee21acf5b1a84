// Puts an exact body together from its surfaces, its curves, and the triangles that show what they bound.
#pragma once

#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <vector>

#include "kernel/formats/catia/outline_geometry.h"

namespace kvn::kernel::catia {

struct OutlinedBody {
  TopoDS_Shape shape;  // a solid, several of them, or a shell that has open edges
  bool is_solid = false;
  std::vector<TopoDS_Face> faces;  // as the outline has them
};
// Throws Unreadable where a single face isn't known, or doesn't fit its edges.
OutlinedBody MakeOutlinedBody(const Outline& outline, const ExactGeometry& geometry);

// One body out of its parts, with all that files leave out, and surfaces that end near their faces: so these mustn't belong
// to others as well. Throws Unreadable.
TopoDS_Shape Finished(const std::vector<TopoDS_Shape>& parts, double uncertainty);

// Throws Unreadable where a face isn't as large as it is drawn: where a loop was taken the wrong way round, it is as large as
// all around it. There has to be one for each of the outline.
void CheckAreas(const Outline& outline, const std::vector<TopoDS_Face>& faces);

}  // namespace kvn::kernel::catia
