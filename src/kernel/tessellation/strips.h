// Triangles as strips: each one after the first takes one more corner.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace kvn::kernel {

struct TriangleStrips {
  std::vector<uint32_t> starts;   // of each strip among the corners, and the end of the last
  std::vector<uint32_t> corners;  // the second triangle of a strip runs from its third corner over its second
};
// Three corners for each triangle, counter-clockwise, that are numbered without large gaps.
TriangleStrips StripsOf(std::span<const uint32_t> corners);

}  // namespace kvn::kernel
