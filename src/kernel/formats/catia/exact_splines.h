// What splines begin with, be they curves or surfaces.
#pragma once

#include <vector>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/catia/exact_objects.h"

namespace kvn::kernel::catia {

struct SplineBasis {
  int degree;
  Knots knots;
  size_t Poles() const;  // how many there are; throws Unreadable for none
};

// Throw Unreadable. Knots may tell where that part of a surface begins which is used.
std::vector<double> ReadKnots(ObjectReader& in, uint32_t count);
SplineBasis ReadBasis(ObjectReader& in);

}  // namespace kvn::kernel::catia
