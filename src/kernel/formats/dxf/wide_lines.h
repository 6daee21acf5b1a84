// Lines with a width of their own: borders, arrows, dots.
#pragma once

#include "kernel/formats/dxf/file.h"

namespace kvn::kernel::dxf {

// The areas that the pieces of a polyline cover: corners in the order of their borders. The vertices stand behind the
// record of some.
std::vector<std::vector<Vec3>> AreasAlong(const Record& polyline, std::span<const Record> vertices);

}  // namespace kvn::kernel::dxf
