// What IFC calls its objects and relationships, and which kind they are here.
#pragma once

#include <string>
#include <string_view>

#include "kernel/object/kinds.h"

namespace kvn::kernel {

struct IfcType {
  std::string name;  // "IfcWall" for "IFCWALL"
  Kind kind;         // the nearest that there is
};
IfcType IfcTypeOf(std::string_view type);

}  // namespace kvn::kernel
