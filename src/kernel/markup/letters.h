// Many files draw the letters of their markups as lines and triangles. Who knows what a markup says finds its texts
// there: rows of letters of one height that look like it.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "kernel/fonts/font_key.h"
#include "kernel/markup/flat_drawing.h"

namespace kvn::kernel {

// Something that a markup says, in all the ways in which it may be written. Words may lie in cells of their own, with
// signs between them.
struct Saying {
  std::vector<std::string> forms;
  bool is_needed = false;
  bool is_one_text = false;  // else every word becomes one
};

// Puts texts in the place of the letters that say this, each as wide as they were. The texts run along the plane's x
// axis. False, and nothing changes, when something that is needed isn't found, or a decimal remains that nobody said.
bool ReadLetters(std::span<const Saying> sayings, const Placement& plane, const fonts::Font& font,
                 std::vector<DrawnItem>& items);

}  // namespace kvn::kernel
