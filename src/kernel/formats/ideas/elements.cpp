/*
 * Tells from an element's kind and node count whether it is a point, a line, a shell or a solid,
 * and for solids which nodes make up each face. The solids are built once, on the first call, and
 * told apart by node count alone. Results are references to static forms, so they stay valid.
 */
#include "kernel/formats/ideas/elements.h"

#include <map>

namespace kvn::kernel {
namespace {

// A prism between two polygons, or a pyramid that ends in a point. Elements with bent edges list the nodes of the first
// polygon, those between the two, and those of the other.
ElementForm Prism(uint8_t corners, bool is_bent, bool is_pointed) {
  ElementForm form{ElementShape::Solid, {}};
  const uint8_t step = is_bent ? 2 : 1, ring = static_cast<uint8_t>(corners * step);
  // With 20 nodes and 4 corners, ring is 8: places 0 to 7 are the first polygon, 8 to 11 the nodes
  // between, and 12 to 19 the other polygon.
  const uint8_t middle = ring, top = static_cast<uint8_t>(ring + (is_bent ? corners : 0));
  std::vector<uint8_t> bottom, lid;
  for (uint8_t i = 0; i < ring; ++i) bottom.push_back(i), lid.push_back(static_cast<uint8_t>(top + i));
  form.faces.push_back(bottom);
  if (!is_pointed) form.faces.push_back(lid);
  for (uint8_t i = 0; i < corners; ++i) {
    const uint8_t next = static_cast<uint8_t>((i + 1) % corners);
    // Around the side: along the first polygon, up, back along the other, and down. For 20 nodes
    // the first side is 0, 1, 2, 9, 14, 13, 12, 8.
    std::vector<uint8_t> side{static_cast<uint8_t>(i * step)};
    if (is_bent) side.push_back(static_cast<uint8_t>(i * step + 1));
    side.push_back(static_cast<uint8_t>(next * step));
    if (is_bent) side.push_back(static_cast<uint8_t>(middle + next));
    if (is_pointed) {
      side.push_back(top);
    } else {
      side.push_back(static_cast<uint8_t>(top + next * step));
      if (is_bent) side.push_back(static_cast<uint8_t>(top + i * step + 1));
      side.push_back(static_cast<uint8_t>(top + i * step));
    }
    if (is_bent) side.push_back(static_cast<uint8_t>(middle + i));
    form.faces.push_back(std::move(side));
  }
  return form;
}

}  // namespace

const ElementForm& FormOfElement(uint32_t kind, size_t node_count) {
  static const ElementForm kNone, kPoint{ElementShape::Point, {}}, kLine{ElementShape::Line, {}},
      kShell{ElementShape::Shell, {}};
  static const std::map<size_t, ElementForm> kSolids{{4, Prism(3, false, true)},  {10, Prism(3, true, true)},
                                                     {5, Prism(4, false, true)},  {13, Prism(4, true, true)},
                                                     {6, Prism(3, false, false)}, {15, Prism(3, true, false)},
                                                     {8, Prism(4, false, false)}, {20, Prism(4, true, false)}};
  if (kind >= 11 && kind <= 32) return node_count > 1 ? kLine : kNone;
  // At least three nodes, which the reader's KeyOf relies on.
  if (kind >= 41 && kind <= 96) return node_count > 2 ? kShell : kNone;
  if (kind == 161) return node_count > 0 ? kPoint : kNone;
  const auto solid = kind >= 101 && kind <= 119 ? kSolids.find(node_count) : kSolids.end();
  return solid == kSolids.end() ? kNone : solid->second;
}

bool HasOrientation(uint32_t kind) { return kind == 11 || (kind >= 21 && kind <= 24); }

}  // namespace kvn::kernel
