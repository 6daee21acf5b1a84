// The way out of what files say wrong.
#pragma once

#include <string>

namespace kvn::kernel {

// Thrown for a piece that can't be built from a file. It costs itself (formats/shared/losses.h), not the whole file.
struct Unreadable {
  std::string why;
};

}  // namespace kvn::kernel
