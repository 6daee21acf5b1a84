// What dimensions write beside their lines: numbers as their style wants them.
#pragma once

#include <string>

#include "kernel/formats/dxf/content.h"

namespace kvn::kernel::dxf {

// A paragraph with its codes. Angles are in degrees.
std::string TextOfDimension(const Record& dimension, double measured, bool is_angle, const Content& content);

}  // namespace kvn::kernel::dxf
