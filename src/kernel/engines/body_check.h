// Whether a body is still the same when its curves and surfaces have others in their place.
#pragma once

#include "kernel/engines/mass_properties.h"

namespace kvn::kernel {

class BodyCheck {
 public:
  explicit BodyCheck(const BrepData& before);

  // As large, as closed and as valid as it was, where its faces may have moved by the tolerance.
  bool Passes(const BrepData& after, double tolerance) const;
  double area() const { return was_.surface.mass; }

 private:
  MassProperties was_;
  bool was_valid_;
};

}  // namespace kvn::kernel
