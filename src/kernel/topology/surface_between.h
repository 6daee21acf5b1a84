// A surface for a face of which only the borders are known.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <vector>

namespace kvn::kernel {

// Smooth between curves of which each begins where the one before ends. Throws GeometryError when there is none, or none that
// stays near them.
Handle(Geom_Surface) SurfaceBetween(const std::vector<Handle(Geom_Curve)>& borders);

// Whether the borders run clockwise, seen against the normal of their surface.
bool RunsClockwise(const std::vector<Handle(Geom_Curve)>& borders, const Geom_Surface& surface);

}  // namespace kvn::kernel
