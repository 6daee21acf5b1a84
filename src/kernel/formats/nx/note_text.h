// Texts of annotations with their signs and formats: "<&70><+><&10><+><O>0.25<M><+>A<+><&90>".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace kvn::kernel::nx {

struct NoteText {
  std::vector<std::string> cells;  // a single one for texts without a frame
  bool is_framed = false;
  double size = 1;     // of its letters, as part of the usual one
  size_t unknown = 0;  // signs that were left out
};

// The size is that of the line before.
NoteText ReadNoteText(std::string_view text, double size = 1);

}  // namespace kvn::kernel::nx
