// The curves of edges. Lines and circles are told, others only by their points and by the surfaces that meet there.
#pragma once

#include <Geom_Curve.hxx>
#include <vector>

#include "kernel/formats/catia/outline_geometry.h"

namespace kvn::kernel::catia {

// From the first point to the last. One face lies beside the edge, or two. The resolution is that of the points. Throws
// Unreadable.
Handle(Geom_Curve) CurveOf(const ExactEdge& edge, const std::vector<gp_XYZ>& points,
                           const std::vector<const ExactFace*>& beside, double resolution);

}  // namespace kvn::kernel::catia
