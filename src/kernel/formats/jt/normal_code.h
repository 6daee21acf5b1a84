// Normals as a few bits. The sphere is cut into 48 equal triangles: by the signs of the coordinates, and by their order.
// In each, two numbers tell the direction.
#pragma once

#include <array>
#include <cstdint>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::jt {

// A sixtieth of a degree, and exact along the axes.
inline constexpr int kNormalBits = 10;

// Order, signs and the two numbers from the highest bit down: three, three, and as many as above for each of the others.
uint32_t CodeOf(Vec3 normal);

struct NormalPieces {
  int32_t order, signs, across, along;
};
constexpr NormalPieces PiecesOf(uint32_t code) {
  const auto bits = [&](int from, int count) {
    return static_cast<int32_t>(code >> from & ((uint32_t{1} << count) - 1));
  };
  return {bits(2 * kNormalBits + 3, 3), bits(2 * kNormalBits, 3), bits(kNormalBits, kNormalBits), bits(0, kNormalBits)};
}

}  // namespace kvn::kernel::jt
