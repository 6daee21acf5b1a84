// The colours that designers give to a part and its faces, or to the components of an assembly.
#pragma once

#include <optional>
#include <unordered_map>

#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel::creo {

struct Looks {
  std::optional<Look> whole;
  std::unordered_map<int, Look> of;  // by the number of a surface, quilt or component
};

Looks ReadLooks(const Field& colors);

}  // namespace kvn::kernel::creo
