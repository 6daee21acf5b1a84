// Turns curves and surfaces of a model back into the lines, circles, planes, cylinders, cones, spheres and tori that
// they are, within a tolerance. Faces and edges stay the same objects.
#pragma once

#include "base/progress.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/surface_query.h"

namespace kvn::kernel {

class ModelFile;

struct SimplificationOptions {
  double tolerance = 0;  // in millimetres, wherever a body stands
  AnalyticSurfaces surfaces;
  AnalyticCurves curves;
};

// Throws Interrupted when the host wants it to stop; the model is then as it was.
void Simplify(ModelFile& model, const SimplificationOptions& options, ProgressScope& progress);

}  // namespace kvn::kernel
