// Leaders that end at a note: newer files have all of it in one record.
#pragma once

#include "kernel/formats/dxf/file.h"

namespace kvn::kernel::dxf {

struct NotedLeader {
  std::vector<std::vector<Vec3>> lines;  // each from its arrow to the note
  double arrow_size = 0;
  std::string_view arrow;   // handle of the block that is drawn instead of a plain one; empty for none
  std::vector<Group> note;  // of a paragraph, as its own record has them; empty for none
  bool ends_at_block = false;
};

NotedLeader NotedLeaderOf(const Record& record, const File& file);

}  // namespace kvn::kernel::dxf
