/*
 * Decodes reals of eight and of four bytes that are packed behind a mark byte. The range of the
 * mark tells whether it stands for a whole number, for the first one or two bytes of one, or just
 * for how many bytes follow. Those are read highest byte first, and what is left is filled with
 * zeros or with the last byte again. Each call must take exactly the bytes of one number, or all
 * that is read after it gets out of step. TakeReal refuses what isn't finite, while TakeShortReal
 * can return NaN.
 */
#include "kernel/formats/creo/reals.h"

#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>

namespace kvn::kernel::creo {
namespace {

// NaN marks what has no known meaning, so TakeReal can refuse it with one test of the result.
constexpr double kPi = std::numbers::pi, kUnknown = std::numeric_limits<double>::quiet_NaN();
constexpr uint8_t kEnd = 0xe0;  // bytes from here on are marks
// These are the largest doubles below 0.125 and 1, whose own bits are 0x3fc0000000000000 and
// 0x3ff0000000000000.
constexpr double kBeforeEighth = std::bit_cast<double>(0x3fbfffffffffffff);
constexpr double kBeforeOne = std::bit_cast<double>(0x3fefffffffffffff);
// The most frequent reals have a byte of their own.
constexpr double kFrequent[] = {kBeforeEighth, kBeforeOne,  kUnknown, 1.395,    0.001,    0.003, 0.005, 0.01,
                                0.06,          0.1,         0.25,     0.5,      1,        -1,    kPi,   kPi / 2,
                                2 * kPi,       3 * kPi / 2, -kPi,     -kPi / 2, -2 * kPi, 0};
constexpr uint8_t kFirstFrequent = 0x03, kFirstGroup = 0x19, kFirstBeginning = 0x4b;

// The first two bytes of others, by the mark that stands for them.
constexpr auto kBeginnings = [] {
  // The ranges below add up to 149, one for each mark from 0x4b to 0xdf. Their order is the
  // meaning of the marks: an extra beginning would move all behind it, and then fail to compile as
  // it runs past the end.
  std::array<uint16_t, kEnd - kFirstBeginning> beginnings{};
  size_t count = 0;
  const auto add = [&](uint16_t first, uint16_t last) {
    for (uint16_t beginning = first; beginning <= last; ++beginning) beginnings[count++] = beginning;
  };
  add(0x3fb0, 0x3fb1), add(0x3fb5, 0x3fb5), add(0x3fc0, 0x3fc5), add(0x3fc7, 0x3fca), add(0x3fcc, 0x3fcd);
  add(0x3fcf, 0x4018);
  add(0xbfc0, 0xbfc0), add(0xbfd0, 0xbfd1), add(0xbfd3, 0xbfde), add(0xbfe0, 0xbffc), add(0xbffe, 0xbfff);
  add(0xc000, 0xc00a), add(0xc00c, 0xc00c), add(0xc010, 0xc011);
  return beginnings;
}();

// Short reals have tables of their own.
constexpr auto kShortFrequent = [] {
  std::array<double, 0x2d> frequent{};
  // Marks that aren't listed stay NaN, so they can be told from a real 0.
  frequent.fill(kUnknown);
  frequent[0x00] = 0, frequent[0x03] = 0.055, frequent[0x05] = 0.118, frequent[0x06] = 0.125;
  frequent[0x07] = 0.15625, frequent[0x09] = 0.25, frequent[0x0b] = 1, frequent[0x10] = 2.119;
  frequent[0x1b] = -0.125, frequent[0x1c] = -0.15625, frequent[0x20] = -0.25, frequent[0x23] = -0.465;
  frequent[0x25] = -0.875, frequent[0x26] = -0.9, frequent[0x28] = -1;
  return frequent;
}();
constexpr uint8_t kFirstShortBeginning = 0x50;
constexpr uint16_t kShortBeginnings[] = {
    0x3c75, 0x3cf5, 0x3d2d, 0x3d4c, 0x3d56, 0x3d57, 0x3d61, 0x3d78, 0x3d79, 0x3d7f, 0x3d80, 0x3d83, 0x3d86, 0x3d87,
    0x3d89, 0x3d8a, 0x3df1, 0x3dff, 0x3e00, 0x3e1d, 0x3e20, 0x3e21, 0x3e3b, 0x3e46, 0x3e80, 0x3e84, 0x3ea6, 0x3eae,
    0x3ec6, 0x3f08, 0x3f0a, 0x3f0b, 0x3f0c, 0x3f0d, 0x3f0e, 0x3f0f, 0x3f10, 0x3f17, 0x3f21, 0x3f57, 0x3f80, 0x3f94,
    0x3f95, 0x3f98, 0x3f9a, 0x3fa1, 0x3fa2, 0x3fa3, 0x3fa4, 0x3fa5, 0x3fae, 0x3faf, 0x3fb0, 0x3fb4, 0x3fb6, 0x3fb7,
    0x3fb8, 0x3fb9, 0x3fbb, 0x3fc9, 0x3fca, 0x3fd0, 0x3fd2, 0x3fea, 0x3ff4, 0x4000, 0x4004, 0x4006, 0x4007, 0x400a,
    0x400d, 0x401b, 0x4020, 0x4023, 0x4037, 0x403f, 0x4049, 0x4050, 0x407a, 0xffff, 0xffff, 0xffff, 0xffff, 0xffff,
    0xbc75, 0xbcf5, 0xbd23, 0xbd56, 0xbd57, 0xbd61, 0xbd70, 0xbd75, 0xbd78, 0xbd79, 0xbd7f, 0xbd80, 0xbd83, 0xbd86,
    0xbd87, 0xbd89, 0xbd8a, 0xbdff, 0xbe00, 0xbe16, 0xbe20, 0xbe46, 0xbe48, 0xbe72, 0xbe80, 0xbe84, 0xbeb2, 0xbecf,
    0xbee4, 0xbeea, 0xbeee, 0xbef5, 0xbf0a, 0xbf1c, 0xbf20, 0xbf27, 0xbf32, 0xbf46, 0xbf60, 0xbf66, 0xbf7a, 0xbf80,
    0xbf85, 0xbf8a, 0xbf8e, 0xbf95, 0xbf98, 0xbf9a, 0xbf9e, 0xbfa2, 0xbfa5, 0xbfb2, 0xbfbb, 0xbfc9, 0xbfcc, 0xbfd8,
    0xc01a, 0xc01b, 0xc087, 0xc089};
// A mark is an index into this table, so an entry lost or added would shift the meaning of those
// behind it.
static_assert(std::size(kShortBeginnings) == kEnd - kFirstShortBeginning);

double Frequent(uint8_t mark) {
  return mark < kFirstFrequent || mark >= kFirstGroup ? kUnknown : kFrequent[mark - kFirstFrequent];
}

// Some bytes behind those that are known; the last one again and again, or zeros.
double Ending(Bytes& rest, uint64_t known, int known_count, int count, bool is_repeated = false) {
  // A shift by 64 bits is undefined, so with 8 bytes to read nothing known is shifted in.
  uint64_t bytes = count < 8 ? known << 8 * count | TakeBytes(rest, count) : TakeBytes(rest, count);
  for (int i = known_count + count; i < 8; ++i) bytes = bytes << 8 | (is_repeated ? bytes & 0xff : 0);
  return std::bit_cast<double>(bytes);
}

double AnyReal(Bytes& rest) {
  const auto mark = rest.Get<uint8_t>();
  if (mark < kFirstFrequent) {  // one of them with other bytes at its end
    const int count = mark + 1;
    const auto begun = std::bit_cast<uint64_t>(Frequent(rest.Get<uint8_t>()));
    // The lowest count bytes are cleared and replaced: 00 0f 01 takes 1 and makes it
    // 0x3ff0000000000001, the next double. If the second byte is no frequent mark, NaN stays NaN,
    // as at most three low bytes change.
    return std::bit_cast<double>(begun >> 8 * count << 8 * count | TakeBytes(rest, count));
  }
  if (mark < kFirstGroup) return Frequent(mark);
  if (mark < kFirstBeginning) {
    constexpr uint8_t kFirst[] = {0x3c, 0x3d, 0x3e, 0x3f, 0x40, 0xbc, 0xbd, 0xbe, 0xbf, 0xc0};
    constexpr int kCounts[] = {7, 2, 2, 3, 6};
    // Five forms for each first byte: mark 0x2a is 17 after the first group, so 17 / 5 = 3 gives
    // 0x3f and 17 % 5 = 2 reads two bytes and adds zeros. With f8 00 behind it, that is
    // 0x3ff8000000000000, or 1.5.
    const int form = (mark - kFirstGroup) % 5;
    return Ending(rest, kFirst[(mark - kFirstGroup) / 5], 1, kCounts[form], form == 1);
  }
  if (mark < kEnd) return Ending(rest, kBeginnings[mark - kFirstBeginning], 2, 6);
  constexpr int kWholeCounts[] = {3, 4, 7, 8, 3};
  constexpr uint8_t kFirstWhole = 0xea, kRepeated = 0xee;
  if (mark < kFirstWhole || mark > kRepeated) return kUnknown;
  // Nothing is known beforehand here. The bytes ee 3f d5 55 repeat 0x55 to the end and give
  // 0x3fd5555555555555, the double nearest to 1/3.
  return Ending(rest, 0, 0, kWholeCounts[mark - kFirstWhole], mark == kRepeated);
}

}  // namespace

uint64_t TakeBytes(Bytes& rest, int count) {
  uint64_t bytes = 0;
  for (; count > 0; --count) bytes = bytes << 8 | rest.Get<uint8_t>();
  return bytes;
}

double TakeReal(Bytes& rest) {
  const double real = AnyReal(rest);
  // This also catches infinities and NaN that were spelled out byte by byte.
  if (!std::isfinite(real)) throw Unreadable{"an unknown number"};
  return real;
}

double TakeShortReal(Bytes& rest) {
  const auto mark = rest.Get<uint8_t>();
  if (mark < kShortFrequent.size()) return kShortFrequent[mark];
  const auto ending = [&](uint32_t known, int count) {
    return std::bit_cast<float>(known << 8 * count | static_cast<uint32_t>(TakeBytes(rest, count)));
  };
  // The mark gives the first byte, and the sign by its half: 0x38 becomes 0x3f, so 38 80 00 00 is
  // 1, and 0x48 becomes 0xbf, so 48 80 00 00 is -1.
  if (mark < kFirstShortBeginning) return ending(mark < 0x40 ? mark + 0x07 : mark + 0x77, 3);
  if (mark < kEnd) return ending(kShortBeginnings[mark - kFirstShortBeginning], 2);
  constexpr uint8_t kThree = 0xea, kAll = 0xeb, kThreeRepeated = 0xee;
  if (mark == kAll) return std::bit_cast<float>(static_cast<uint32_t>(TakeBytes(rest, 4)));
  if (mark != kThree && mark != kThreeRepeated) throw Unreadable{"an unknown number"};
  const auto bytes = static_cast<uint32_t>(TakeBytes(rest, 3));
  return std::bit_cast<float>(bytes << 8 | (mark == kThreeRepeated ? bytes & 0xff : 0));
}

}  // namespace kvn::kernel::creo
