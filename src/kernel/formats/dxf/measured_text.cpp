/*
 * Turns a measured length or angle into the text that stands beside a dimension. TextOfDimension
 * weighs the record's own text, the frame from the style and the measured value, and puts them
 * into one another at the mark "<>". Writer formats the value: it looks up the settings of the
 * style when it needs them, with a default for each, and adds tolerances and a second unit. The
 * result still holds paragraph codes such as \S for stacks and %%d, %%c and %%p for signs, so it
 * has to be parsed before it is drawn.
 */
#include "kernel/formats/dxf/measured_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>
#include <numeric>

#include "base/whole.h"

namespace kvn::kernel::dxf {
namespace {

// What styles say, by their codes.
enum Code : int {
  Around = 3,
  Rounding = 45,
  Above = 47,
  Below,
  HasTolerance = 71,
  HasLimits,
  Zeros = 78,
  ZerosOfAngles,
  FactorOfSecond = 143,
  Factor,
  SizeOfTolerance = 146,
  HasSecondUnit = 170,
  DecimalsOfSecond,
  DecimalsOfAngles = 179,
  UnitOfOldFiles = 270,
  Decimals,
  DecimalsOfTolerance,
  UnitOfAngles = 275,
  Unit = 277,
  Point,
  ZerosOfTolerance = 284,
  ZerosOfSecond
};

// Bits of the zeros settings. The two bits below them are about feet and inches, and Length reads
// those.
constexpr int kNoZeroBefore = 4, kNoZerosBehind = 8;

// Searches run on '.', so the point of the style is put in last. With 4 decimals, both bits and a
// comma, 0.5 goes from "0.5000" to "0.5", then ".5", then ",5".
std::string Decimal(double value, int decimals, int zeros, char point) {
  char digits[64];
  const auto end =
      std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, std::clamp(decimals, 0, 12));
  std::string text(digits, end.ptr);
  if (text.find('.') != text.npos && zeros & kNoZerosBehind) {
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
  }
  if (text.find_first_not_of("-0.") == text.npos) return text.starts_with('-') ? text.substr(1) : text;
  // The 0 has to be the whole part: "10.5" contains "0." too, but at place 1, and keeps it.
  if (const size_t zero = text.find("0."); zeros & kNoZeroBefore && (zero == 0 || text.starts_with("-0.")))
    text.erase(zero, 1);
  if (const size_t place = text.find('.'); place != text.npos) text[place] = point;
  return text;
}

// The value is parts / whole, in lowest terms. 56 of 16 gives "3 1/2", 6 of 16 gives "3/8", and 0
// gives "0" rather than nothing.
std::string Fraction(int64_t parts, int64_t whole) {
  std::string text = parts >= whole || parts == 0 ? std::to_string(parts / whole) : "";
  if (parts % whole == 0) return text;
  const int64_t common = std::gcd(parts % whole, whole);
  return text + (text.empty() ? "" : " ") + std::to_string(parts % whole / common) + '/' +
         std::to_string(whole / common);
}

// Keeps references to the record and the content, so it must not outlive them.
class Writer {
 public:
  Writer(const Record& dimension, const Content& content) : dimension_(dimension), content_(content) {
    // Codes outside the printable range leave the '.' in place.
    if (const int point = Choice(Point, '.'); point > ' ' && point < 127) point_ = static_cast<char>(point);
  }

  // The order matters: the factor comes first, then the rounding, then the tolerances. A measured
  // 2.03 with factor 10 and step 0.5 becomes 20.3 and then 20.5. The second unit starts from that
  // rounded value and carries no tolerance. Angles skip factor, rounding and second unit.
  std::string Write(double measured, bool is_angle) const {
    if (is_angle) return WithTolerance(measured, [&](double value) { return Angle(value); });
    // A factor of 0 counts as 1, and a negative one loses its sign.
    const double factor = std::abs(Value(Factor, 1)), step = Value(Rounding, 0);
    double value = measured * (factor > 0 ? factor : 1);
    if (step > 0) value = std::round(value / step) * step;
    std::string text = WithTolerance(value, [&](double v) { return Length(v, Choice(Decimals, 4), Choice(Zeros, 0)); });
    if (!Choice(HasSecondUnit, 0)) return text;
    return text + " [" +
           Length(value * Value(FactorOfSecond, 25.4), Choice(DecimalsOfSecond, 2), Choice(ZerosOfSecond, 0)) +
           ']';  // in another unit
  }

 private:
  double Value(int code, double usual) const { return content_.StyledNumber(dimension_, code, usual); }
  int Choice(int code, int usual) const { return ToWhole(Value(code, usual)); }

  // Limits win over deviations: they replace the value by its two extremes, one above the other.
  // The caller's function formats the values, while deviations have decimals and zeros of their
  // own.
  template <class F>
  std::string WithTolerance(double value, F&& write) const {
    const double above = Value(Above, 0), below = Value(Below, 0);
    const auto stack = [&](const std::string& upper, const std::string& lower) {
      // The brackets end the smaller size together with the stack, so that what follows has its
      // old height again. This point is that of the code, not of the style, hence '.'.
      return "{\\H" + Decimal(Value(SizeOfTolerance, 1), 3, kNoZerosBehind, '.') + "x;\\S" + upper + '^' + lower + ";}";
    };
    if (Choice(HasLimits, 0)) return stack(write(value + above), write(value - below));
    if (!Choice(HasTolerance, 0)) return write(value);
    const auto deviation = [&](double v) {
      return Decimal(v, Choice(DecimalsOfTolerance, 4), Choice(ZerosOfTolerance, 0), point_);
    };
    if (above == below) return write(value) + "%%p" + deviation(above);
    // The lower deviation counts downwards: 0.1 is written as -0.1, and -0.1 as +0.1.
    return write(value) + stack('+' + deviation(above), (below < 0 ? "+" : "-") + deviation(std::abs(below)));
  }

  std::string Length(double value, int decimals, int zeros) const {
    enum { Scientific = 1, Plain, Engineering, Architectural, Fractions };
    // The code of old files counts only where the newer one is not set.
    const int unit = Choice(Unit, Choice(UnitOfOldFiles, Plain));
    // Decimals mean powers of two for fractions: 4 of them stand for sixteenths.
    const int64_t whole = int64_t{1} << std::clamp(decimals, 0, 8);
    constexpr double kMost = 1e12;  // in parts of an inch
    if (unit == Scientific) {
      char digits[64];
      const auto end =
          std::to_chars(digits, std::end(digits), value, std::chars_format::scientific, std::clamp(decimals, 0, 12));
      return {digits, end.ptr};
    }
    // Huge values are written as plain decimals, because their parts would not fit the integers
    // below. The comparison is negated so that NaN ends up here too.
    if (unit < Engineering || unit > Fractions || !(std::abs(value) < kMost))
      return Decimal(value, decimals, zeros, point_);
    const std::string sign = value < 0 ? "-" : "";
    const int64_t parts = std::llround(std::abs(value) * static_cast<double>(whole));
    if (unit == Fractions) return sign + Fraction(parts, whole);
    // Rounded before the feet are split off: 11.999 with 2 decimals is 12 and gives 1 foot, where
    // splitting first would leave 0 feet and 12.00 inches.
    const double step = std::pow(10, -std::clamp(decimals, 0, 8)), all = std::round(std::abs(value) / step) * step;
    // With sixteenths a foot has 192 parts: 30.5 inches are 488 parts, which makes 2 feet and 104
    // parts, written as 2'-6 1/2".
    const int64_t feet = unit == Architectural ? parts / (12 * whole) : static_cast<int64_t>(all / 12);
    const std::string inches = unit == Architectural
                                   ? Fraction(parts % (12 * whole), whole)
                                   : Decimal(all - 12 * static_cast<double>(feet), decimals, zeros, point_);
    // Which of them are written when they are 0.
    enum { None, Both, Feet, Inches };
    const int wanted = zeros & 3;
    std::string text = sign;
    if (feet || wanted == Both || wanted == Feet) text += std::to_string(feet) + '\'';
    const bool has_inches = inches.find_first_not_of("0.") != inches.npos;
    // Inches of 0 may go only when feet have been written, or a length of 0 would have no text at
    // all. 24 inches are 2' with None and 2'-0" with Both.
    if (!has_inches && (wanted == None || wanted == Feet) && text != sign) return text;
    return text + (text == sign ? "" : "-") + inches + '"';
  }

  std::string Angle(double degrees) const {
    enum { Degrees, Minutes, Gradians, Radians };
    // Negative decimals hand the choice to those of lengths.
    const int own = Choice(DecimalsOfAngles, 0), decimals = own < 0 ? Choice(Decimals, 4) : own;
    // Angles have the same two choices as 1 and 2; times 4 they become the bits that Decimal
    // knows.
    const int zeros = (Choice(ZerosOfAngles, 0) & 3) * kNoZeroBefore;
    switch (Choice(UnitOfAngles, Degrees)) {
      case Minutes: {
        // Without decimals there are no minutes to show, so it falls back to plain degrees.
        if (decimals < 1 || !(std::abs(degrees) < 1e9)) break;
        const bool has_seconds = decimals > 2;
        // Counted in the smallest unit shown, so rounding carries over into minutes and degrees.
        // 12.5125 degrees with 3 decimals are 45045 seconds: 12 degrees, 30 minutes, 45 seconds.
        const int64_t all = std::llround(degrees * (has_seconds ? 3600 : 60)), whole = has_seconds ? 3600 : 60;
        std::string text = std::to_string(all / whole) + "%%d";
        text += std::to_string(all % whole / (has_seconds ? 60 : 1)) + '\'';
        return has_seconds ? text + std::to_string(all % 60) + '"' : text;
      }
      case Gradians:
        return Decimal(degrees / 0.9, decimals, zeros, point_) + 'g';
      case Radians:
        return Decimal(degrees * std::numbers::pi / 180, decimals, zeros, point_) + 'r';
    }
    return Decimal(degrees, decimals, zeros, point_) + "%%d";
  }

  const Record& dimension_;
  const Content& content_;
  char point_ = '.';
};

// Goes on behind the inserted value, so a mark inside that value is not replaced again and cannot
// loop.
void Replace(std::string& text, std::string_view mark, const std::string& value) {
  for (size_t at = 0; (at = text.find(mark, at)) != text.npos; at += value.size()) text.replace(at, mark.size(), value);
}

}  // namespace

// Own text without "<>" replaces the measured value altogether, and an empty one stands for the
// value in the frame of its style. Otherwise the framed value goes to each mark: "2x <>" with 15
// gives "2x 15".
std::string TextOfDimension(const Record& dimension, double measured, bool is_angle, const Content& content) {
  constexpr std::string_view kMeasured = "<>";
  std::string text(dimension.Text(1));
  if (!text.empty() && text.find(kMeasured) == text.npos) return text;
  std::string value = Writer(dimension, content).Write(measured, is_angle);
  // "about <> mm", or only what stands behind it.
  const Group* const around = is_angle ? nullptr : content.StyledValue(dimension, Around);
  std::string whole(around ? around->text : std::string_view());
  // A frame without the mark is a suffix: " mm" becomes "<> mm".
  if (whole.find(kMeasured) == whole.npos) whole.insert(0, kMeasured);
  constexpr int kKind = 7, kDiameter = 3, kRadius = 4;
  const int kind = dimension.Integer(70) & kKind;
  // A frame with something before the value brings its own sign: "R<>" would otherwise show the R
  // twice.
  if (whole.starts_with(kMeasured) && kind == kDiameter) value.insert(0, "%%c");
  if (whole.starts_with(kMeasured) && kind == kRadius) value.insert(0, "R");
  Replace(whole, kMeasured, value);
  if (text.empty()) return whole;
  Replace(text, kMeasured, whole);
  return text;
}

}  // namespace kvn::kernel::dxf
