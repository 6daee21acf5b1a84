// Room for texts that have become longer, within the frames and signs around them.
#pragma once

#include <span>
#include <vector>

#include "kernel/markup/flat_drawing.h"

namespace kvn::kernel {

struct NewWidth {
  size_t text;   // place among the items
  double width;  // in the units of the markup
};

// Sets the widths. What stands beside these texts moves along and frames grow, while leaders stay where they are: the
// texts keep the side that a leader comes to, else their middle. In a circle they become smaller.
void MakeRoom(std::span<const NewWidth> widths, std::vector<DrawnItem>& items);

}  // namespace kvn::kernel
