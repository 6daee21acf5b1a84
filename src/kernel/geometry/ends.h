// Whether a range ends, or its end stands for infinity. Long curves may end beyond these marks.
#pragma once

#include "kernel/geometry/curve.h"

namespace kvn::kernel {

constexpr bool HasStart(Interval range) { return range.min != Curve::kUnlimited.min; }
constexpr bool HasEnd(Interval range) { return range.max != Curve::kUnlimited.max; }

}  // namespace kvn::kernel
