// What an NX part shows. Its meshes are stored as JT; they tell which of the stored bodies are more than steps on the
// way.
#pragma once

#include <string_view>
#include <vector>

#include "base/allowance.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::nx {

struct DisplayedBody {
  Box box;  // of its mesh, in metres
  double area = 0;
  uint32_t number = 0;         // of the object that it shows
  std::string_view file = {};  // its mesh, as JT in metres
};
// Empty where the file has no meshes.
std::vector<DisplayedBody> DisplayedBodies(std::string_view meshes, Allowance& allowance);

}  // namespace kvn::kernel::nx
