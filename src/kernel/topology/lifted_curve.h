// Curves in space for edges that are known by their UV curves only.
#pragma once

#include "kernel/topology/topology.h"

namespace kvn::kernel {

// Whether the edge is one point: at the pole of a sphere, the tip of a cone.
bool IsPoint(const CoEdge& coedge);

// From a UV curve of the edge, in the edge's direction; null when it has none, or is a point. Throws GeometryError.
Ref<Curve> LiftedCurve(const BrepData& body, const Edge& edge);

// Gives every edge of the face that has no curve one, unless it is a point.
void LiftCurves(Face& face, double tolerance);

}  // namespace kvn::kernel
