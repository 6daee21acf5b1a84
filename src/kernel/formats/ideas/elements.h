// The shapes of finite elements by the numbers that universal files have for them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace kvn::kernel {

enum class ElementShape : uint8_t { None, Point, Line, Shell, Solid };

// What an element looks like. Nodes between two corners bend edges, and stand between them in the lists.
struct ElementForm {
  ElementShape shape = ElementShape::None;
  std::vector<std::vector<uint8_t>> faces;  // of a solid: the places of their nodes in the element
};

// Nothing for elements that are no bodies, such as springs and rigid joints.
const ElementForm& FormOfElement(uint32_t kind, size_t node_count);
// Whether a line about its direction stands before the nodes.
bool HasOrientation(uint32_t kind);

}  // namespace kvn::kernel
