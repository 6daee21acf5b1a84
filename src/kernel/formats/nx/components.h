// The components of an NX assembly.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::nx {

struct Component {
  std::string name, file;
  Matrix4x4 place;  // in millimetres
};

// In which the part is measured, in millimetres.
double UnitOf(std::string_view structure);

// Nothing for a part. The first stream has the places and names, the second the files that both refer to. Throws
// ReadFailure where a place can't be told.
std::vector<Component> ReadComponents(std::string_view structure, std::string_view references);

}  // namespace kvn::kernel::nx
