#pragma once

#include <stdexcept>

namespace kvn::kernel {

// A geometric operation has no result: a direction of no length, a point outside a definition, an unknown formula.
struct GeometryError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

}  // namespace kvn::kernel
