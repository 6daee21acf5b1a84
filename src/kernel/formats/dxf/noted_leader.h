// Leaders that end at a note: newer files have all of it in one record.
#pragma once

#include "kernel/formats/dxf/file.h"

namespace kvn::kernel::dxf {

struct NotedLeader {
  std::vector<std::vector<Vec3>> lines;  // each from its arrow to the note
  double arrow_size = 0;
  std::string_view arrow;  // handle of the block that is drawn instead of a plain one; empty for none
  // What it ends at, with the groups of a record of its own: a paragraph, or an insert. Empty for none.
  std::vector<Group> note, insert;
  std::vector<std::pair<std::string_view, Group>> texts;  // of the insert, by the handles of their definitions
};

NotedLeader NotedLeaderOf(const Record& record, const File& file);

}  // namespace kvn::kernel::dxf
