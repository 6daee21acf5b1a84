// The curves that surfaces of a part are moved from, turned from or led along.
#pragma once

#include <Geom_BSplineCurve.hxx>
#include <gp_XYZ.hxx>
#include <vector>

#include "kernel/formats/creo/data.h"

namespace kvn::kernel::creo {

struct Generator {
  Handle(Geom_Curve) curve;  // null for a point
  gp_XYZ point = {};
  std::vector<double> places = {0, 1};  // parameters where it changes, with its ends
  double start = 0, rate = 1;           // of its parameter, where the file counts another one

  void Evaluate(double at, gp_XYZ& value, gp_XYZ& slope) const;
};

// Surfaces count their curves from 0 to 1, some against their direction.
Generator GeneratorOf(const Field& surface, std::string_view name);

// Cubics through points.
Handle(Geom_BSplineCurve) CubicsOf(const Field& spline);

}  // namespace kvn::kernel::creo
