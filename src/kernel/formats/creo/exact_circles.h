// Curves that are circles, though files have them as splines. Imports hold such that run round several times: the
// surfaces that they leave would lie in layers.
#pragma once

#include <gp_Ax3.hxx>
#include <optional>

#include "kernel/formats/creo/exact_generators.h"

namespace kvn::kernel::creo {

struct Circle {
  Handle(Geom_Curve) curve;
  double start, rate;  // of its parameter, where the file counts from 0 to 1
  gp_Ax3 axes;
  double radius = 0, turned = 0;  // the latter from 0 to 1

  double AngleAt(double at) const;  // as the file counts
};
// About an axis with this direction. The curve is that of the generator at its place.
std::optional<Circle> CircleOf(const Handle(Geom_Curve)& curve, const Generator& generator, const gp_Dir& axis);

}  // namespace kvn::kernel::creo
