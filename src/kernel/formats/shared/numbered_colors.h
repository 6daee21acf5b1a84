// Colours of drawings, and of bodies that lay in one.
#pragma once

#include "kernel/graphics/style.h"

namespace kvn::kernel {

Color NumberedColor(int number);  // 0 to 255
Color FullColor(int rgb);         // red in the highest of three bytes

}  // namespace kvn::kernel
