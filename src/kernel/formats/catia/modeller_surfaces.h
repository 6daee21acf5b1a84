// The modeller's surfaces, with the parameters that it counts in: curves on them are told in these.
#pragma once

#include <Geom_Surface.hxx>
#include <functional>
#include <gp_Mat.hxx>
#include <gp_XYZ.hxx>

#include "kernel/formats/catia/modeller_objects.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::catia {

struct SurfacePoint {
  gp_XYZ point, along_u, along_v;
};

struct MeasuredSurface {
  Handle(Geom_Surface) surface;
  Domain range = {};                    // as the file counts
  ParameterMap u_map = {}, v_map = {};  // from the file's parameters to ours: it goes along a circle where we turn
  bool is_turned = false;               // our u is the file's v, so the normal points to the other side
  std::function<SurfacePoint(double u, double v)> own = nullptr;  // of those that count in another way

  SurfacePoint At(double u, double v) const;
};

// Throws Unreadable. Without a surface where the object is none, or refers to others.
MeasuredSurface ReadSurface(const ModellerObject& object);

// At a distance along the normal.
MeasuredSurface Parallel(const MeasuredSurface& surface, double distance);
// Each point times the matrix, then moved.
MeasuredSurface Stretched(const MeasuredSurface& surface, const gp_Mat& matrix, const gp_XYZ& way, const Domain& range);

}  // namespace kvn::kernel::catia
