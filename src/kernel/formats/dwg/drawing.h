// What a drawing holds, as a DXF file would have it: that format's reader makes a model of it.
#pragma once

#include <deque>

#include "base/allowance.h"
#include "kernel/formats/dxf/file.h"

namespace kvn::kernel::dwg {

struct Groups {
  std::vector<dxf::Group> groups;
  std::deque<std::string> texts;  // of the groups
};

bool IsDrawing(std::string_view content);
Groups GroupsOf(std::string_view content, Allowance& allowance);  // throws ReadFailure

}  // namespace kvn::kernel::dwg
