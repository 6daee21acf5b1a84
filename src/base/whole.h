// Numbers of files as integers.
#pragma once

#include <algorithm>

namespace kvn {

// The number without its fraction, as near as the type reaches, and 0 for what is no number: a plain cast of those may
// give anything.
constexpr int ToWhole(double number) {
  return number == number ? static_cast<int>(std::clamp(number, -2147483647.0, 2147483647.0)) : 0;
}

}  // namespace kvn
