// The numbers and letters that nodes are made of, from text and from bytes.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <string>
#include <string_view>

#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::parasolid {

// NaN equals nothing, itself included, so readers have to ask std::isfinite or std::isnan rather
// than compare with this.
inline constexpr double kUnset = std::numeric_limits<double>::quiet_NaN();
constexpr double kUnsetReal = -3.14158e13, kUnsetWhole = -32764;  // as binary files have them

// Numbers end with a blank, letters with nothing. Lines end anywhere.
class TextInput {
 public:
  // Joins the lines into one text, so that a number broken by a line end is whole again for Real.
  explicit TextInput(std::string_view content) {
    text_.reserve(content.size());
    for (size_t at = 0; at < content.size();) {
      const size_t end = std::min(content.find_first_of("\r\n", at), content.size());
      std::string_view line = content.substr(at, end - at);
      at = std::min(content.find_first_not_of("\r\n", end), content.size());
      // Blanks that fill up a line: the one that counts begins the next.
      if (at < content.size() && content[at] == ' ') line = line.substr(0, line.find_last_not_of(' ') + 1);
      text_ += line;
    }
  }

  void SetVersion(int modeller) { has_escapes_ = modeller >= 1201000; }
  size_t Left() const { return text_.size() - at_; }

  // An escaped 9 stands for nine blanks: one is returned at once and eight wait in blanks_ for the
  // next calls. Those are no longer in the text, so Peek and Left don't know of them.
  char Letter() {
    if (blanks_ > 0) return --blanks_, ' ';
    const char c = Take();
    if (c != '\\' || !has_escapes_) return c;
    switch (const char code = Take()) {
      case '0':
        return '\0';
      case 'n':
        return '\n';
      case 'r':
        return '\r';
      case '9':  // as many blanks
        blanks_ = 8;
        return ' ';
      default:
        return code;
    }
  }
  char Peek() const { return at_ < text_.size() ? text_[at_] : '\0'; }
  bool Logical() { return Take() == 'T'; }

  double Real() {
    while (Peek() == ' ') ++at_;
    // The mark has no blank after it, so only the mark itself is consumed.
    if (Peek() == '?') return ++at_, kUnset;
    const char* const end = text_.data() + text_.size();
    double value = 0;
    const auto [rest, error] = std::from_chars(text_.data() + at_, end, value);
    // Numbers beyond the range of a double are let through: from_chars leaves value at 0 but still
    // says where the number ends, so reading goes on behind it.
    if (error != std::errc() && error != std::errc::result_out_of_range) throw Unreadable{"a number expected"};
    at_ = rest - text_.data();
    if (Peek() == ' ') ++at_;
    return value;
  }
  double Whole() { return Real(); }
  double Short() { return Real(); }
  double Byte() { return Real(); }
  double Index() { return Real(); }
  // The first value is written whatever the count, so there must be room for at least one.
  void Reals(double* values, size_t count) {  // one mark unsets all
    const bool is_unset = Peek() == '?';
    values[0] = Real();
    for (size_t i = 1; i < count; ++i) values[i] = is_unset ? kUnset : Real();
  }

 private:
  char Take() {
    if (at_ >= text_.size()) throw Unreadable{"the file ends"};
    return text_[at_++];
  }

  std::string text_;
  size_t at_ = 0;
  bool has_escapes_ = false;
  int blanks_ = 0;
};

// How machines of the eighties wrote doubles: the words in their own order, another exponent, no infinities.
inline double FromVax(uint64_t bits) {
  // Puts the lowest 16 bits on top. For bits of 0x4080 the exponent becomes 129 and the share 0.5,
  // as the leading bit isn't stored but added; 0.5 times 2 to the power of 1 gives 1.
  uint64_t words = 0;
  for (int i = 0; i < 4; ++i) words = words << 16 | (bits >> 16 * i & 0xffff);
  const int exponent = static_cast<int>(words >> 55 & 0xff);
  if (exponent == 0) return 0;
  const double share = static_cast<double>((words & 0x7fffffffffffff) | 0x80000000000000) / 0x100000000000000;
  return std::ldexp(words >> 63 ? -share : share, exponent - 128);
}

class BinaryInput {
 public:
  BinaryInput(std::string_view content, bool is_little, bool is_vax) : rest_(content, !is_little), is_vax_(is_vax) {}

  void SetVersion(int) {}
  size_t Left() const { return rest_.left(); }

  char Letter() { return rest_.Get<char>(); }
  char Peek() const { return rest_.left() > 0 ? rest_.rest()[0] : '\0'; }
  bool Logical() { return Letter() != 0; }
  double Byte() { return rest_.Get<uint8_t>(); }
  double Short() { return OrUnset(rest_.Get<int16_t>()); }
  double Whole() { return OrUnset(rest_.Get<int32_t>()); }
  double Real() {
    const double value = is_vax_ ? FromVax(rest_.Get<uint64_t>()) : rest_.Get<double>();
    // Goes by ratio, since the last bits of the mark may differ between the two formats of
    // doubles.
    return std::abs(value / kUnsetReal - 1) < 1e-12 ? kUnset : value;
  }
  // Indexes are stored one higher, and a negative short says that another follows. So 5 gives 4,
  // while -5 followed by 2 gives 2 * 32767 + 5 - 1 = 65538.
  double Index() {  // one short where that is enough
    int low = rest_.Get<int16_t>(), high = 0;
    if (low < 0) low = -low, high = rest_.Get<int16_t>();
    return high * 32767. + low - 1;
  }
  void Reals(double* values, size_t count) {
    std::generate_n(values, count, [this] { return Real(); });
  }

 private:
  static double OrUnset(int32_t value) { return value == kUnsetWhole ? kUnset : value; }

  Bytes rest_;
  bool is_vax_;
};

}  // namespace kvn::kernel::parasolid
