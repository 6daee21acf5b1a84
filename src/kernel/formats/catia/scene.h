// The tree of all that is displayed of a part.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

struct DisplayedNode {
  enum Kind : uint8_t { Body, OlderBody, Mesh, Curves, Point, Material };

  Kind kind;
  uint32_t owner;  // the feature of the part that it shows, or that is made of it; 0 for sketches and what helps to see
  uint32_t body;   // the modeller's number of it, where it is one
  std::string_view content;  // to the end of the node, or further where that isn't told
};
std::vector<DisplayedNode> NodesOf(std::string_view scene);

// Most are small, and take one byte.
uint32_t SmallNumber(Bytes& in);
// In as many bytes as the number of the last point needs, the highest first. That of a point is checked.
uint32_t WideNumber(Bytes& in, size_t points);
uint32_t PointNumber(Bytes& in, size_t points);

}  // namespace kvn::kernel::catia
