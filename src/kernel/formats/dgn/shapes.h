// The geometry of elements. All throw Unreadable, and Standard_Failure, for what can't be built.
#pragma once

#include <Geom_Curve.hxx>
#include <TopoDS_Shape.hxx>

#include "kernel/formats/dgn/file.h"

namespace kvn::kernel::dgn {

using Curves = std::vector<Handle(Geom_Curve)>;

// What a line is made of: polylines are one curve, or one for each of their pieces.
Curves CurvesOf(const File& file, size_t element, bool in_pieces = false);

std::vector<gp_Pnt> PointsOf(const File& file, const Element& element);

// A flat face within the borders, which follow each other.
TopoDS_Shape FlatFace(const Curves& border, double resolution);

// Cones, bodies that were drawn out of a line, and spline surfaces.
TopoDS_Shape BodyOf(const File& file, size_t element);

}  // namespace kvn::kernel::dgn
