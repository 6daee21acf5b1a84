#pragma once

#include "kernel/geometry/surface_query.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {

// An analytic surface that stays within the tolerance of the face; beyond its borders, the surface of the face may go
// where it likes. Null when there is none.
Ref<Surface> RecognizeAnalytic(const Face& face, double tolerance, AnalyticSurfaces admitted = {});

}  // namespace kvn::kernel
