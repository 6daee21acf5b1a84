// Dimensions that a file stores without their picture, drawn from what they say and as their style wants it.
#pragma once

#include "kernel/formats/dwg/drawing.h"
#include "kernel/formats/dxf/content.h"

namespace kvn::kernel::dxf {

// A length, or an angle in degrees. Nothing for records that are no dimensions, or don't say it.
std::optional<double> MeasuredBy(const Record& record);

// What the block of the dimension would hold. It lies in the plane of the dimension.
dwg::Groups PictureOf(const Record& dimension, const Content& content);

}  // namespace kvn::kernel::dxf
