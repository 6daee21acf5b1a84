// Edges that are neither lines nor circles are told by nothing but their points, and by the surfaces that meet there.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <gp_XYZ.hxx>
#include <vector>

namespace kvn::kernel::catia {

// The curve from the first point to the last that both surfaces have. The resolution is that of the points. Throws
// Unreadable.
Handle(Geom_Curve) CurveBetween(const Handle(Geom_Surface)& left, const Handle(Geom_Surface)& right,
                                const std::vector<gp_XYZ>& points, double resolution);

}  // namespace kvn::kernel::catia
