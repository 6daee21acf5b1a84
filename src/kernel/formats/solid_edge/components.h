// The components of a Solid Edge assembly: files, each at its places. What stands in sub-assemblies, their files tell.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::solid_edge {

struct Component {
  std::string name, file;
  Matrix4x4 place;  // in metres
};

// Of the stream that names them. Throws ReadFailure.
std::vector<Component> ReadComponents(std::string_view attachments);

}  // namespace kvn::kernel::solid_edge
