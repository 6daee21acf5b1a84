// A shape as the nodes of one body.
#pragma once

#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopoDS_Shape.hxx>

#include "kernel/bodies/smooth_pieces.h"
#include "kernel/formats/parasolid/write_nodes.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::parasolid {

struct WrittenBody {
  uint32_t node = 0;
  SmoothPieces pieces;  // that it was written as
  TopTools_DataMapOfShapeInteger faces, edges;

  std::vector<uint32_t> NodesOf(const TopoDS_Face& face) const;  // of the shape given
};

// The middle of a body that lies too far from the origin for the format, and would be small enough for it there.
std::optional<Vec3> FarPlaceOf(const TopoDS_Shape& shape, double metre);

// The solids and surfaces of the shape; else its edges, else its points. A unit of the shape has so many metres. Faces
// that can't be written are reported. Throws GeometryError where nothing is left, or the body is too far out.
WrittenBody AddBody(WrittenNodes& nodes, const TopoDS_Shape& shape, double metre);

}  // namespace kvn::kernel::parasolid
