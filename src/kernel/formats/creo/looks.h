// The colours that designers give to a part and its faces, or to the components of an assembly.
#pragma once

#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel::creo {

struct Looks {
  std::optional<Look> whole;
  std::unordered_map<int, Look> of;  // by the number of a surface, quilt or component
  // Of what lies further down in an assembly, by the numbers of the components that lead there.
  std::map<std::vector<uint32_t>, Look> within;
  int faces_within = 0;  // single ones of components, which the assembly paints
};

Looks ReadLooks(const Field& colors);

}  // namespace kvn::kernel::creo
