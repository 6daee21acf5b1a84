// The drawing of a markup as a list of what it shows, all in the coordinates of the markup: to change it and write it
// again.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {

struct DrawnItem {
  Drawing kind = Drawing::Polyline;
  std::vector<uint32_t> codes = {};
  std::vector<Vec3> points = {};     // of lines, triangles and the like
  std::vector<double> numbers = {};  // of all others
  Matrix4x4 placement = {};          // the same
  std::string text = {};             // of a text
};

// Nothing for a drawing that turns to the viewer or stays on the screen.
std::optional<std::vector<DrawnItem>> ItemsOf(const TessellationMarkup& drawing);

// Replaces what the drawing shows.
void Draw(const std::vector<DrawnItem>& items, TessellationMarkup& drawing);

}  // namespace kvn::kernel
