// What a drawing says of itself.
#pragma once

#include "kernel/formats/dwg/sections.h"

namespace kvn::kernel::dwg {

struct Variables {
  int unit = 0;  // by the number that DXF files have for it too
  double line_scale = 1;
  bool shows_model = true;     // and not a paper
  bool decides_layers = true;  // also of other drawings that it shows
};

Variables ReadVariables(const Sections& sections);

}  // namespace kvn::kernel::dwg
