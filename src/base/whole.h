// Numbers of files as integers.
#pragma once

#include <algorithm>

namespace kvn {

// The number without its fraction, and as near as the type reaches: a plain cast of larger ones may give anything.
constexpr int ToWhole(double number) { return static_cast<int>(std::clamp(number, -2147483647.0, 2147483647.0)); }

}  // namespace kvn
