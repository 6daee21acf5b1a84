// Colours as pictures are made of them.
#pragma once

#include <cstdint>

namespace kvn::kernel {

// Red, green, blue and alpha, from the lowest byte on.
using Rgba = uint32_t;

// Two of the four channels, which are worked on at once.
inline constexpr Rgba kHalf = 0x00ff00ff;

// From the first colour at 0 to the second at 256. Works for several at once, too.
template <class Colors, class Part>
Colors Mixed(Colors from, Colors to, Part part) {
  const auto mix = [&](Colors a, Colors b) { return ((a & kHalf) * (256 - part) + (b & kHalf) * part) >> 8 & kHalf; };
  return mix(from, to) | mix(from >> 8, to >> 8) << 8;
}

}  // namespace kvn::kernel
