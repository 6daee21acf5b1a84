// Curves and surfaces that are known place by place: cubics with the same parameters, of as many pieces as it takes.
#pragma once

#include <Geom_Curve.hxx>
#include <functional>
#include <vector>

#include "kernel/formats/catia/modeller_surfaces.h"

namespace kvn::kernel::catia {

struct CurvePoint {
  gp_XYZ point, along;
};
// Begins with pieces between these parameters.
Handle(Geom_Curve) Sampled(const std::function<CurvePoint(double)>& at, std::vector<double> parameters);
Handle(Geom_Surface) Sampled(const std::function<SurfacePoint(double u, double v)>& at, const Domain& range);

}  // namespace kvn::kernel::catia
