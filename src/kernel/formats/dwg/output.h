// Groups of a DXF file, one after the other.
#pragma once

#include <algorithm>
#include <numbers>

#include "kernel/formats/dwg/drawing.h"

namespace kvn::kernel::dwg {

// Collects groups in the order of the calls, so a record has to be begun before its values are
// put.
class Output {
 public:
  void Begin(std::string_view type) { result.groups.push_back({0, type, 0}); }  // which stays
  void Put(int code, double value) { result.groups.push_back({code, {}, value}); }
  // A number, or a full one from 0x1000000 on.
  void PutColor(int color, bool is_off = false) {
    // 0x1FF0000 becomes 7 under 62 and 0xFF0000 under 420.
    constexpr int kFull = 0x1000000;
    const int number = color >= kFull ? 7 : color;
    // At least 1 before the sign is turned, since a zero would look the same on or off.
    Put(62, is_off ? -std::max(number, 1) : number);
    if (color >= kFull) Put(420, color - kFull);
  }
  void PutAngle(int code, double radians) { Put(code, radians * 180 / std::numbers::pi); }
  void PutText(int code, std::string text) {
    // The group has only a view of the text, so the string is kept in result.texts.
    result.groups.push_back({code, result.texts.emplace_back(std::move(text)), 0});
  }
  void PutBytes(int code, std::string_view bytes) {
    std::string digits;
    // The upper half comes first, and & 15 drops the sign bits of a negative char: 0xAB gives
    // "AB".
    for (const char byte : bytes)
      for (const int shift : {4, 0}) digits += "0123456789ABCDEF"[byte >> shift & 15];
    PutText(code, std::move(digits));
  }
  void PutHandle(int code, uint64_t handle) {
    std::string digits;
    // Runs at least once, so that 0 gives "0" and not an empty text.
    do digits.insert(digits.begin(), "0123456789ABCDEF"[handle % 16]);
    while (handle /= 16);
    PutText(code, std::move(digits));
  }
  void PutFlat(int code, Vec2 point) { Put(code, point.x), Put(code + 10, point.y); }
  void PutPoint(int code, Vec3 point) { PutFlat(code, {point.x, point.y}), Put(code + 20, point.z); }

  Groups result;
  std::unordered_map<uint64_t, std::string> stored;  // data of other programs, by objects
};

}  // namespace kvn::kernel::dwg
