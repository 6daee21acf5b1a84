/*
 * Decodes numbers, points and references that may begin at any bit of a drawing. Reads through
 * Bits move one shared place, so values have to be taken in the order in which they are stored,
 * unwanted ones too. The constructor and Seek keep that place at or before the end, on which Left
 * relies. The functions that change a string_view work on whole bytes and cut what they read off
 * its front.
 */
#include "kernel/formats/dwg/bits.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel::dwg {
namespace {

uint8_t TakeByte(std::string_view& bytes) {
  if (bytes.empty()) throw Unreadable{"a list that ends too early"};
  const auto byte = static_cast<uint8_t>(bytes.front());
  bytes.remove_prefix(1);
  return byte;
}

// Nonsense isn't worth the trouble that it makes later.
double Sound(double number) {
  // The comparison fails for NaN as well, so that becomes 0 just as infinity does.
  constexpr double kFarthest = 1e30;
  return std::abs(number) < kFarthest ? number : 0;
}

}  // namespace

Bits::Bits(std::string_view bytes, size_t from, size_t to, Release release)
    : bytes_(bytes), place_(from), end_(to), release_(release) {
  if (from > to || to > 8 * bytes.size()) throw Unreadable{"an object that ends too early"};
}

void Bits::Seek(size_t place) {
  if (place > end_) throw Unreadable{"an object that ends too early"};
  place_ = place;
}

// Takes the highest bits first, from one byte per round. Five bits from place 6 on are the last
// two of one byte, shifted up by three, then the first three of the next. More than 32 would push
// bits out of the value.
uint32_t Bits::Few(int count) {
  if (static_cast<size_t>(count) > Left()) throw Unreadable{"an object that ends too early"};
  uint32_t value = 0;
  while (count > 0) {
    const int at = static_cast<int>(place_ % 8), taken = std::min(count, 8 - at);
    const auto byte = static_cast<uint8_t>(bytes_[place_ / 8]);
    value = value << taken | (byte >> (8 - at - taken) & ((1 << taken) - 1));
    place_ += taken, count -= taken;
  }
  return value;
}

int Bits::Short() {
  switch (Few(2)) {
    case 0:
      return Raw<int16_t>();
    case 1:
      return Raw<uint8_t>();
    case 2:
      return 0;
    default:
      return 256;
  }
}

int Bits::Long() {
  switch (Few(2)) {
    case 0:
      return Raw<int32_t>();
    case 1:
      return Raw<uint8_t>();
    default:
      return 0;
  }
}

uint64_t Bits::LongLong() {
  const int size = static_cast<int>(Few(3));
  uint64_t value = 0;
  for (int i = 0; i < size; ++i) value |= uint64_t{Raw<uint8_t>()} << 8 * i;
  return value;
}

double Bits::Number() {
  switch (Few(2)) {
    case 0:
      return Sound(Raw<double>());
    case 1:
      return 1;
    default:
      return 0;
  }
}

double Bits::NumberNear(double usual) {
  char bytes[8];
  std::memcpy(bytes, &usual, sizeof bytes);
  const uint32_t form = Few(2);
  if (form == 0) return usual;
  if (form == 3) return Sound(Raw<double>());
  // Forms 1 and 2 patch the usual number: both replace its bytes 0 to 3, but form 2 has bytes 4
  // and 5 before them in the stream. With the lowest byte first in memory, sign and exponent stay.
  if (form == 2)
    for (const int i : {4, 5}) bytes[i] = static_cast<char>(Few(8));
  for (const int i : {0, 1, 2, 3}) bytes[i] = static_cast<char>(Few(8));
  std::memcpy(&usual, bytes, sizeof bytes);
  return Sound(usual);
}

Vec3 Bits::Point() {
  const double x = Number(), y = Number(), z = Number();
  return {x, y, z};
}

Vec3 Bits::PointNear(Vec3 usual) {
  const double x = NumberNear(usual.x), y = NumberNear(usual.y), z = NumberNear(usual.z);
  return {x, y, z};
}

Vec2 Bits::RawPoint() {
  const double x = Sound(Raw<double>()), y = Sound(Raw<double>());
  return {x, y};
}

Vec3 Bits::Direction() { return release_ >= R2000 && Flag() ? Vec3{0, 0, 1} : Point(); }
double Bits::Thickness() { return release_ >= R2000 && Flag() ? 0 : Number(); }

Handle Bits::Reference(Handle from) {
  const uint32_t code = Few(4), size = Few(4);
  if (size > 8) throw Unreadable{"a reference that is too long"};
  Handle value = 0;
  // Codes 6 and 8 ignore these bytes, but they must be taken to leave the place behind the
  // reference. From 80, code 12 with value 3 gives 77.
  for (uint32_t i = 0; i < size; ++i) value = value << 8 | Few(8);
  switch (code) {
    case 6:
      return from + 1;
    case 8:
      return from - 1;
    case 10:
      return from + value;
    case 12:
      return from - value;
    default:
      return value;
  }
}

size_t Bits::Count(size_t least_bits) {
  const int count = Long();
  // Dividing what is left can't overflow, as multiplying the count could; least_bits mustn't be 0.
  if (count < 0 || static_cast<size_t>(count) > Left() / least_bits) throw Unreadable{"a list that ends too early"};
  return count;
}

std::string_view Part(std::string_view bytes, size_t start, size_t size) {
  if (start > bytes.size() || size > bytes.size() - start) throw Unreadable{"a part of the file is missing"};
  return bytes.substr(start, size);
}

uint64_t TakeWhole(std::string_view& bytes) {
  uint64_t value = 0;
  for (int shift = 0; shift < 63; shift += 7) {
    const uint8_t byte = TakeByte(bytes);
    value |= uint64_t{byte} % 128 << shift;
    if (byte < 128) return value;
  }
  throw Unreadable{"a number that never ends"};
}

int64_t TakeSigned(std::string_view& bytes) {
  int64_t value = 0;
  for (int shift = 0; shift < 56; shift += 7) {
    const uint8_t byte = TakeByte(bytes);
    if (byte >= 128) {
      value |= int64_t{byte} % 128 << shift;
      continue;
    }
    // The last byte has six bits of value and the sign in bit 64: 0x41 alone is -1, while 0x81
    // 0x01 is 1 + 128 = 129.
    value |= int64_t{byte} % 64 << shift;
    return byte & 64 ? -value : value;
  }
  throw Unreadable{"a number that never ends"};
}

uint64_t TakeSizeOfObject(std::string_view& bytes) {
  uint64_t value = 0;
  for (int shift = 0; shift < 45; shift += 15) {
    const uint32_t low = TakeByte(bytes), part = low | uint32_t{TakeByte(bytes)} << 8;
    // The top bit of a pair tells that another follows: 01 80 02 00 gives 1 + (2 << 15) = 65537.
    value |= uint64_t{part & 0x7fff} << shift;
    if (part < 0x8000) return value;
  }
  throw Unreadable{"a number that never ends"};
}

}  // namespace kvn::kernel::dwg
