// Bodies stored to a tolerance, without what can be deduced. Other writers make them; we only read them.
#pragma once

#include "kernel/formats/prc/geometry.h"

namespace kvn::kernel::prc {

constexpr bool IsCompressedBody(uint32_t code) { return code == 155 || code == 156; }

// The type code has been read. Null for a body whose surfaces can't be had from what is stored.
Ref<Body> ReadCompressedBody(In& s, uint32_t code);

// --- for the sources of compressed bodies

// Numbers with as many bits as they need.
class ShortNumbers {
 public:
  explicit ShortNumbers(In& s) : bits(s.bits) {}

  double Signed(uint64_t count, double unit) {
    if (count > 56) throw Unreadable{"a number that is too long"};
    if (count < 2) return bits.Bits(static_cast<int>(count)), 0;
    const bool negative = bits.Bit();
    const double value = static_cast<double>(bits.Bits(static_cast<int>(count) - 1)) * unit;
    return negative ? -value : value;
  }
  Vec3 Vector(uint64_t count, double unit) {
    const double x = Signed(count, unit), y = Signed(count, unit), z = Signed(count, unit);
    return {x, y, z};
  }
  Vec3 Vector() {
    const double x = bits.Double(), y = bits.Double(), z = bits.Double();
    return {x, y, z};
  }
  Vec3 Point(double unit) {
    const uint64_t count = bits.Bits(6);
    return count == 0 ? Vec3() : count <= 30 ? Vector(count, unit) : Vector();
  }
  uint32_t SizedUint() { return static_cast<uint32_t>(bits.Bits(static_cast<int>(bits.Bits(5)))); }

  BitReader& bits;
};

Ref<SurfaceNurbs> ReadCompressedNurbs(In& s, double tolerance);

}  // namespace kvn::kernel::prc
