// How a host wants the markups of a file to look. Without a wish they stay as the file draws them.
#pragma once

#include <optional>
#include <string>

#include "kernel/graphics/style.h"

namespace kvn::kernel {

struct PmiOptions {
  Color color = {};  // where the file gives none
  bool always_use_color = false;
  std::string font = {};  // of texts that are drawn anew; empty for the usual one
  bool always_use_font = false;
  std::optional<int> digits = {};   // after the decimal point
  std::optional<double> unit = {};  // of lengths, in millimetres
};

}  // namespace kvn::kernel
