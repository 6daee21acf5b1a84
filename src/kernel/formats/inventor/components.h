// The components of an Inventor assembly, which are files of their own.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::inventor {

struct Component {
  uint32_t number = 0;  // the system's own for this use
  std::string name, file;
  bool is_loaded = false;
  Matrix4x4 place;  // in centimetres
};

// What an assembly makes of its components and of what is further down: some it hides, others get another colour. By
// the numbers of the components that lead there.
using Changes = std::map<std::vector<uint32_t>, Look>;

struct Assembly {
  std::vector<Component> components;  // none for a part
  Changes changes;
};

Assembly ReadAssembly(const CompoundFile& file, Allowance& allowance);

}  // namespace kvn::kernel::inventor
