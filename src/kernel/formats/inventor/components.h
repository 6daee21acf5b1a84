// The components of an Inventor assembly, which are files of their own.
#pragma once

#include <string>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/compound_file.h"
#include "kernel/formats/shape_items.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::inventor {

struct Component {
  uint32_t number = 0;  // the system's own for this use
  std::string name, file;
  bool is_loaded = false, is_hidden = false;
  Look look;        // instead of its own
  Matrix4x4 place;  // in centimetres
};

// None for a part.
std::vector<Component> ReadComponents(const CompoundFile& file, Allowance& allowance);

}  // namespace kvn::kernel::inventor
