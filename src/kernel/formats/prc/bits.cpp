#include "kernel/formats/prc/bits.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace kvn::kernel::prc {

namespace {

struct ValueCode {
  uint64_t value;
  uint32_t code;
  int length;
};

struct ExponentCode {
  uint32_t code;
  int length;
};

constexpr ValueCode kValues[] = {
#define V(value, code, length) {value, code, length},
#define E(code, length)
#include "kernel/formats/prc/double_codes.inc"
#undef V
#undef E
};

constexpr ExponentCode kExponents[] = {
#define V(value, code, length)
#define E(code, length) {code, length},
#include "kernel/formats/prc/double_codes.inc"
#undef V
#undef E
};

constexpr int kLongest = 22, kShort = 12;
constexpr uint64_t kMantissa = (uint64_t{1} << 52) - 1;

// Every code, in the order of its bits. The code that a stream begins with is the last that isn't above its bits.
struct Code {
  uint32_t first;  // aligned with the longest code
  uint16_t length;
  int16_t exponent;  // negative: ~ the place among the frequent values
};

struct Decoder {
  std::vector<Code> codes;
  std::array<uint16_t, (1 << kShort) + 1> start;  // by the first bits
  std::array<bool, 2048> has_values{};            // whether frequent values have the exponent

  Decoder() {
    int16_t place = 0;
    for (const ValueCode& v : kValues) {
      codes.push_back({v.code << (kLongest - v.length), static_cast<uint16_t>(v.length), static_cast<int16_t>(~place)});
      has_values[v.value >> 52] = true;
      ++place;
    }
    place = 0;
    for (const ExponentCode& e : kExponents)
      codes.push_back({e.code << (kLongest - e.length), static_cast<uint16_t>(e.length), place++});
    std::sort(codes.begin(), codes.end(), [](const Code& a, const Code& b) { return a.first < b.first; });
    uint32_t at = 0;
    for (uint32_t bits = 0; bits <= 1 << kShort; ++bits) {
      while (at + 1 < codes.size() && codes[at + 1].first <= bits << (kLongest - kShort)) ++at;
      start[bits] = static_cast<uint16_t>(at);
    }
  }

  const Code& Match(uint32_t bits) const {
    const uint32_t begin = bits >> (kLongest - kShort);
    const Code* const first = &codes[start[begin]];
    const Code* const last = &codes[start[begin + 1]] + 1;
    return *(std::upper_bound(first, last, bits, [](uint32_t b, const Code& code) { return b < code.first; }) - 1);
  }
};

const Decoder kDecoder;

}  // namespace

void BitWriter::Int(int32_t value) {
  uint64_t bits = 0;
  int count = 1;
  if (value)
    for (bool done = false; !done; count += 9) {
      const uint32_t byte = value & 0xff;
      bits = bits << 9 | 0x100 | byte;
      value >>= 8;
      done = byte & 0x80 ? value == -1 : value == 0;
    }
  Bits(bits << 1, count);
}

void BitWriter::Double(double value) {
  if (!std::isfinite(value)) value = 0;  // readers refuse the file otherwise
  const uint64_t all = std::bit_cast<uint64_t>(value), magnitude = all & ~(uint64_t{1} << 63);
  const uint64_t sign = all >> 63;
  const uint64_t exponent = magnitude >> 52, mantissa = magnitude & kMantissa;
  if (kDecoder.has_values[exponent])
    for (const ValueCode& frequent : kValues)
      if (frequent.value == magnitude)
        return magnitude ? Bits(uint64_t{frequent.code} << 1 | sign, frequent.length + 1)
                         : Bits(frequent.code, frequent.length);
  const ExponentCode& code = kExponents[exponent];
  const uint64_t start = uint64_t{code.code} << 1 | sign;
  if (!mantissa) return Bits(start << 1, code.length + 2);
  Bits(start << 5 | 0x10 | mantissa >> 48, code.length + 6);
  // Six bytes. Once all that follow equal the one before, a short form ends them.
  uint64_t bits = 0;
  int count = 0;
  for (int shift = 40; shift >= 0; shift -= 8) {
    const uint64_t rest = mantissa & ((uint64_t{1} << (shift + 8)) - 1);
    if (shift < 40) {
      const uint64_t before = mantissa >> (shift + 8) & 0xff;
      if (rest == ((before * 0x010101010101) & ((uint64_t{1} << (shift + 8)) - 1))) {
        bits <<= 4, count += 4;
        break;
      }
    }
    bits = bits << 9 | 0x100 | (rest >> shift), count += 9;
  }
  Bits(bits, count);
}

void BitWriter::Text(std::string_view text) {
  if (text.empty()) return Bits(0, 1);
  Bits(1, 1);
  Uint(static_cast<uint32_t>(text.size()));
  for (const char c : text) Bits(static_cast<uint8_t>(c), 8);
}

void BitWriter::Append(const BitWriter& other) {
  const auto bytes = other.Bytes();
  for (size_t i = 0; i < other.size_; ++i) Bits(static_cast<uint8_t>(bytes[i]), 8);
  if (other.used_) Bits(static_cast<uint8_t>(bytes[other.size_]) >> (8 - other.used_), other.used_);
}

void BitReader::Refuse() { throw Unreadable{"bits without sense"}; }

int32_t BitReader::Int() {
  uint32_t value = 0;
  int shift = 0;
  while (Bit()) {
    if (shift == 32) throw Unreadable{"a number that is too long"};
    value |= static_cast<uint32_t>(Bits(8)) << shift;
    shift += 8;
  }
  if (shift && shift < 32 && value >> (shift - 1) & 1) value |= ~uint32_t{0} << shift;
  return static_cast<int32_t>(value);
}

double BitReader::Double() {
  const uint64_t bits = Peek();
  const Code& code = kDecoder.Match(static_cast<uint32_t>(bits >> (64 - kLongest)));
  const uint64_t after = bits << code.length;
  if (code.exponent < 0) {
    const uint64_t value = kValues[~code.exponent].value;
    if (!value) return Skip(code.length), 0;
    Skip(code.length + 1);
    return std::bit_cast<double>(value | (after & uint64_t{1} << 63));
  }
  uint64_t value = (after & uint64_t{1} << 63) | static_cast<uint64_t>(code.exponent) << 52;
  if (!(after >> 62 & 1)) {
    Skip(code.length + 2);
  } else {
    const uint64_t nibble = after >> 58 & 0xf;
    Skip(code.length + 6);
    uint64_t bytes = static_cast<uint64_t>(code.exponent & 0xf) << 4 | nibble, rest = Peek();
    int used = 0;
    for (int left = 6; left;) {
      if (rest >> 63) {
        bytes = bytes << 8 | (rest >> 55 & 0xff), rest <<= 9, used += 9, --left;
        continue;
      }
      const int back = static_cast<int>(rest >> 60);
      rest <<= 4, used += 4;
      if (back == 0 || back == 6) {
        for (const uint64_t same = bytes & 0xff; left > (back ? 1 : 0); --left) bytes = bytes << 8 | same;
        if (back) bytes = bytes << 8 | rest >> 56, used += 8, left = 0;
      } else {
        if (back > 7 - left) throw Unreadable{"a number without sense"};
        bytes = bytes << 8 | (bytes >> (8 * (back - 1)) & 0xff), --left;
      }
    }
    Skip(used);
    value |= bytes & kMantissa;
  }
  const double result = std::bit_cast<double>(value);
  if (!std::isfinite(result)) throw Unreadable{"a number without sense"};
  return result;
}

std::string BitReader::Text() {
  if (!Bit()) return {};
  std::string text(Count(8), '\0');
  for (char& c : text) c = static_cast<char>(Bits(8));
  return text;
}

}  // namespace kvn::kernel::prc
