// The modeller's curves: most are told in the parameters of a surface.
#pragma once

#include <Geom_Curve.hxx>
#include <vector>

#include "kernel/bodies/edge_ends.h"
#include "kernel/formats/catia/modeller_surfaces.h"

namespace kvn::kernel::catia {

struct Trace {
  Handle(Geom_Curve) curve;  // with z = 0, in the file's parameters of the surface; in space where there is none
  uint32_t surface = 0;
  Interval range = {};
  ParameterMap parameter = {};      // from the file's to its own
  std::vector<double> pieces = {};  // where each begins: points on the curve tell theirs
  int first_piece = 0;
};

// Throws Unreadable. Without a curve where the object is none, or follows others. Some lines end where their surface does.
Trace ReadTrace(const ModellerObject& object, const std::function<const MeasuredSurface&(uint32_t)>& surface_at);

// From one of its parameters to another, which may be the smaller one. Throws Unreadable.
EdgeCurve InSpace(const Trace& trace, const MeasuredSurface& surface, double from, double to);
// The whole curve, which has to lie in a plane.
Handle(Geom_Curve) InSpace(const Trace& trace, const MeasuredSurface& plane);

}  // namespace kvn::kernel::catia
