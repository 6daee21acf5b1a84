// What both ways to an exact body end with.
#pragma once

#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <vector>

namespace kvn::kernel::catia {

struct ExactBody {
  TopoDS_Shape shape;     // a solid or a shell, or several of them
  bool is_solid = false;  // else it is open
  std::vector<TopoDS_Face> faces;
};

TopoDS_Shape ShellOf(const std::vector<TopoDS_Face>& faces, bool is_closed);

// One body out of its parts, with all that files leave out, and surfaces that end near their faces: so these mustn't belong
// to others as well. Throws Unreadable.
TopoDS_Shape Finished(const std::vector<TopoDS_Shape>& parts, double uncertainty);

}  // namespace kvn::kernel::catia
