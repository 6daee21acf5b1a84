// Triangles as strips, for version 8: each triangle after the first takes one more corner.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace kvn::kernel::jt {

struct TriangleStrips {
  std::vector<int32_t> starts;  // of each strip among the corners, and the end of the last
  std::vector<uint32_t> corners;
};
// Three corners for each triangle, counter-clockwise.
TriangleStrips StripsOf(std::span<const uint32_t> corners);

}  // namespace kvn::kernel::jt
