#include "kernel/formats/nx/objects.h"

#include <bit>

#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::nx {

// Highest byte first; the first bits tell how many there are. Only what fits into a single byte is stored as one more.
uint32_t ObjectInput::Whole() {
  const uint32_t first = Byte();
  if (first < 0x80) return first;
  const uint32_t high = first & 0x1F;
  if (first < 0xA0) return (high << 8 | Bytes(1)) + 1;
  if (first < 0xC0) return (high << 16 | Bytes(2)) + 1;
  if (first < 0xE0) return (high << 24 | Bytes(3)) + 1;
  return Bytes(4);
}

uint32_t ObjectInput::Object() {
  constexpr uint32_t kNone = 0xFF, kForeign = 0xF0, kFar = 0x80, kFarther = 0x90, kLast = 0xA0;
  const uint32_t first = Byte();
  if (first == kNone) return 0;
  if (first < kFar) return object_ + first - kHere + 1;
  const uint32_t high = first & 0xF;
  if (first < kFarther) return (high << 8 | Bytes(1)) + 1;
  if (first < kLast) return (high << 16 | Bytes(2)) + 1;
  if (first < kForeign) throw ReadFailure{};
  return ~(high << 8 | Bytes(1));  // in another file
}

// The exponent has two bits less than usual, which tell how long the number is.
double ObjectInput::Number() {
  constexpr double kFrequent[] = {0, 1, 2, 0.5, 0.25};
  constexpr uint64_t kExponentOffset = 0x2FE;
  const uint32_t first = Byte();
  const uint32_t kind = first >> 5 & 3, start = first & 0x1F;
  double value = 0;
  if (kind == 0) {
    if (start >= std::size(kFrequent)) throw ReadFailure{};
    value = kFrequent[start];
  } else if (kind < 3) {
    const uint64_t high = start << 24 | Bytes(3), low = kind == 1 ? Bytes(4) : 0;
    value = std::bit_cast<double>((high << 32 | low) + (kExponentOffset << 52));
  } else {
    throw ReadFailure{};
  }
  return first & 0x80 ? -value : value;
}

std::string ObjectInput::Text() {
  constexpr uint8_t kFixed = 3, kOwn = 4;
  const uint8_t kind = Byte();
  const uint32_t size = Whole();
  if ((kind != kFixed && kind != kOwn) || size < 2 || size - 1 > bytes_.size() - at_) throw ReadFailure{};
  std::string text(bytes_.substr(at_, size - 2));
  at_ += size - 1;
  return text;
}

void ObjectInput::Name() {
  constexpr char kKnown = 5;
  if (at_ < bytes_.size() && bytes_[at_] == kKnown) Byte(), Whole();
  else Text();
}

uint64_t ObjectInput::Mask() {
  uint64_t mask = 0;
  for (uint8_t byte = 0x80; byte & 0x80;) byte = Byte(), mask = mask << 7 | (byte & 0x7F);
  return mask;
}

// The header says how many there are, behind the names of the system and the file. The table lies somewhere before the
// first object: the places of all, how many there are again, and their numbers.
std::vector<ObjectPlace> ObjectsIn(std::string_view stream) {
  const size_t start = stream.find("OM");  // from where places count
  if (start > 12) throw ReadFailure{};
  const auto value = [&](size_t at) { return size_t{LittleEndian<uint32_t>(stream, at)}; };
  size_t header = start + 19;
  for (int i = 0; i < 2; ++i) header += 4 + value(header);
  const size_t count = value(header);
  if (!count || count > stream.size() / 8) throw ReadFailure{};
  const std::string_view again = stream.substr(header, 4);
  for (size_t at = stream.find(again, header + 4 + 4 * count); at != stream.npos; at = stream.find(again, at + 1)) {
    const size_t places = at - 4 * count, numbers = at + 4;
    if (start + value(places) < numbers + 4 * count) continue;
    std::vector<ObjectPlace> objects;
    for (size_t i = 0; i < count; ++i) {
      const size_t place = start + value(places + 4 * i);
      if (place >= stream.size() || (i > 0 && place <= objects.back().at)) break;
      objects.push_back({static_cast<uint32_t>(value(numbers + 4 * i)), place});
    }
    if (objects.size() == count) return objects;
  }
  throw ReadFailure{};
}

}  // namespace kvn::kernel::nx
