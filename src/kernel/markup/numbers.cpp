/*
 * Collects the numbers that a markup states in its data and puts them into its texts with other
 * digits or in another unit. StatementsOf goes through the values of a markup or a frame row and
 * keeps them without signs, marked as lengths or not. NumberWriter::Rewritten then walks through a
 * text with NextNumber, passes over parts of words, looks up the rest with Find and lets Written
 * work out the new digits. The stated value is written, not the rounded one that the text showed.
 * A text that can't be matched gives nothing, so callers must be ready for that.
 */
#include "kernel/markup/numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/text.h"
#include "kernel/model/units.h"

namespace kvn::kernel {
namespace {

constexpr std::string_view kDegree = "\u00B0";

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }

// A number within a text: "35", "0.75", ".75", "0,75".
struct NumberInText {
  size_t begin = 0, end = 0;
  size_t point = std::string_view::npos;
  double value = 0;

  bool HasPoint() const { return point != std::string_view::npos; }
  int Digits() const { return HasPoint() ? static_cast<int>(end - point) - 1 : 0; }
};

// Finds the first number at or after from, or nothing. A point or comma counts only with a digit
// behind it, so the full stop of "35." stays outside and "1,250" is read as 1.25. Passing the end
// of one number as the next from walks through a text.
std::optional<NumberInText> NextNumber(std::string_view text, size_t from) {
  const auto is_point = [&](size_t i) {
    return i + 1 < text.size() && (text[i] == '.' || text[i] == ',') && IsDigit(text[i + 1]);
  };
  NumberInText number{from};
  while (number.begin < text.size() && !IsDigit(text[number.begin]) && !is_point(number.begin)) ++number.begin;
  if (number.begin == text.size()) return {};
  number.end = number.begin;
  while (number.end < text.size() && IsDigit(text[number.end])) ++number.end;
  if (is_point(number.end)) {
    number.point = number.end++;
    while (number.end < text.size() && IsDigit(text[number.end])) ++number.end;
  }
  std::string plain(text.substr(number.begin, number.end - number.begin));
  // from_chars knows only the point.
  std::ranges::replace(plain, ',', '.');
  std::from_chars(plain.data(), plain.data() + plain.size(), number.value);
  return number;
}

// Part of a name or a count: "M8", "H7", "2X".
bool IsWord(std::string_view text, const NumberInText& number) {
  const char before = number.begin > 0 ? text[number.begin - 1] : ' ';
  const char after = number.end < text.size() ? text[number.end] : ' ';
  // An R marks a radius, so the 5 of "R5" is still a value to rewrite, while the 8 of "M8" is not.
  return (IsLetter(before) && before != 'R') || after == 'x' || after == 'X';
}

// One value in several numbers: "1 1/4", "30°15'".
bool GoesOn(std::string_view text, const NumberInText& number) {
  const auto next = NextNumber(text, number.end);
  if (!next || number.HasPoint() || next->HasPoint()) return false;
  const std::string_view between = text.substr(number.end, next->begin - number.end);
  // In "1 1/4" the second 1 is caught, as only a space follows the first. That is enough for
  // Rewritten to give up the whole text.
  return between == "/" || between == kDegree;
}

// The nearest one that the text may show, rounded to its digits.
const StatedNumber* Find(const NumberInText& shown, const Statements& statements) {
  // Half a unit of the last shown digit, slightly widened for binary fractions: "0.75" takes 0.745
  // to 0.755, "35" takes 34.5 to 35.5.
  const double rounding = 0.5 * std::pow(10, -shown.Digits()) * (1 + 1e-6);
  const StatedNumber* nearest = nullptr;
  const auto off = [&](const StatedNumber& stated) { return std::abs(stated.value - shown.value); };
  for (const Statement& statement : statements)
    for (const StatedNumber& stated : statement.numbers)
      if (off(stated) <= rounding && (stated.value == 0) == (shown.value == 0) &&
          (!nearest || off(stated) < off(*nearest)))
        nearest = &stated;
  return nearest;
}

// Sums of stored values are not quite what they were in the source system.
StatedNumber Plain(double value, bool is_length) { return {std::round(std::abs(value) * 1e9) / 1e9, is_length}; }

// A value that is kept as text adds no statement.
void AddLength(const NumberOrText& value, Statements& to, bool is_needed = false) {
  if (const auto* number = std::get_if<double>(&value)) to.push_back({{Plain(*number, true)}, is_needed});
}

void AddDimension(const DimensionMarkup& dimension, Statements& to) {
  const Ref<DimensionValue>& first = dimension.first_value;
  if (!first) return;
  const bool is_length = dimension.dimension_type != DimensionType::Angle &&
                         (!first->format || first->format->kind_of_value == DimensionValueFormat::kLength);
  const double value = dimension.value, upper = first->upper_tolerance, lower = first->lower_tolerance;
  // A value of 10 with +0.2 and -0.1 gives "10 or 10.2" as the needed statement, then 9.9, 0.2 and
  // 0.1 as statements of their own. The lower tolerance carries its sign, so it is added too.
  to.push_back({{Plain(value, is_length), Plain(value + upper, is_length)}, true});
  if (upper == 0 && lower == 0) return;
  for (const double other : {value + lower, upper, lower}) to.push_back({{Plain(other, is_length)}});
}

// Tolerances that only the text of a dimension tells.
void AddSigned(std::string_view text, Statements& to) {
  for (auto number = NextNumber(text, 0); number; number = NextNumber(text, number->end)) {
    const std::string_view before = text.substr(0, number->begin);
    // The sign must stand directly before the number: "10 ±0.2" adds 0.2 and leaves out 10.
    if (before.ends_with('+') || before.ends_with('-') || before.ends_with("\u00B1")) AddLength(number->value, to);
  }
}

void AddTolerance(const ToleranceValue& tolerance, Statements& to) {
  AddLength(tolerance.value, to, true);
  if (const auto& unit = tolerance.per_unit) {
    AddLength(unit->first_length, to);
    if (unit->second_length) AddLength(*unit->second_length, to);
  }
  if (tolerance.projected_zone) AddLength(tolerance.projected_zone->length, to);
  for (const auto& limit : {tolerance.profile_tolerance, tolerance.maximum_bonus})
    if (limit) AddLength(limit->value, to);
  if (tolerance.additional) AddTolerance(*tolerance.additional, to);
}

}  // namespace

Statements StatementsOf(const DrawingRow& row) {
  Statements statements;
  if (row.value) AddTolerance(*row.value, statements);
  return statements;
}

Statements StatementsOf(const Markup& markup) {
  Statements statements;
  if (const auto* dimension = As<DimensionMarkup>(&markup)) {
    AddDimension(*dimension, statements);
  } else if (const auto* gdt = As<GdtMarkup>(&markup)) {
    for (const DrawingRow* row : gdt->Rows())
      for (Statement& statement : StatementsOf(*row)) statements.push_back(std::move(statement));
  } else if (const auto* datum = As<DatumMarkup>(&markup); datum && datum->is_target()) {
    for (auto side = NextNumber(datum->upper_text, 0); side; side = NextNumber(datum->upper_text, side->end))
      AddLength(side->value, statements, true);
  } else if (const auto* text = As<TextMarkup>(&markup); text && text->value != 0) {
    // A text whose value is 0 states nothing, not even the signed numbers in its lines.
    AddLength(text->value, statements, true);
    for (const std::string& line : text->texts) AddSigned(line, statements);
  }
  return statements;
}

std::optional<std::string> NumberWriter::Rewritten(std::string_view text, const Statements& statements) const {
  std::string result;
  // All text before done is in result already. A skipped number leaves done at its beginning, so
  // it is copied unchanged together with what follows it.
  size_t done = 0;
  for (auto shown = NextNumber(text, 0); shown; shown = NextNumber(text, shown->end)) {
    result += text.substr(done, shown->begin - done);
    done = shown->begin;
    if (IsWord(text, *shown)) continue;
    if (GoesOn(text, *shown)) return {};
    const StatedNumber* const stated = Find(*shown, statements);
    // An unknown whole number, such as the count in "4 holes", may stay as it is; an unknown
    // decimal gives up the text.
    if (!stated && shown->HasPoint()) return {};
    if (!stated) continue;
    // A degree sign overrules the statement, as an angle has no unit of length to change.
    const bool is_length = stated->is_length && !text.substr(shown->end).starts_with(kDegree);
    std::string written = Written(stated->value, is_length, shown->Digits());
    // Keeps the comma or point of the old text. The next step does the same for ".75", which had
    // no zero in front.
    if (shown->HasPoint()) std::ranges::replace(written, '.', text[shown->point]);
    if (shown->point == shown->begin && written.starts_with('0') && written.size() > 1) written.erase(0, 1);
    result += written;
    done = shown->end;
    const size_t word = std::min(text.find_first_not_of(' ', done), text.size());
    const std::string_view own_unit = TextOf(LengthUnitOf(model_unit_));
    // The unit behind the number changes along with it, and the spaces between them stay. Only the
    // model's own unit is looked for.
    if (is_length && options_.unit && !own_unit.empty() && text.substr(word).starts_with(own_unit)) {
      result += text.substr(done, word - done);
      result += TextOf(LengthUnitOf(*options_.unit));
      done = word + own_unit.size();
    }
  }
  return result += text.substr(done);
}

// Without wished digits, another unit shows the number as precisely as before; whole ones are meant exactly.
std::string NumberWriter::Written(double value, bool is_length, int digits) const {
  constexpr int kMostDigits = 12;
  const double factor = is_length && options_.unit ? model_unit_ / *options_.unit : 1;
  // A ratio that is zero, infinite or not a number leaves the value as it is.
  if (std::isnormal(factor) && value != 0) {
    value *= factor;
    const int shift = static_cast<int>(std::floor(std::log10(std::abs(factor))));
    // From millimetres to inches the factor is about 0.039 and shift is -2, so "25.40" gets four
    // digits. From inches to millimetres the factor is 25.4 and shift is 1, so a whole 2 gets one
    // digit, for 50.8.
    if (std::abs(factor - 1) > 1e-9) digits = std::max(digits, std::max(shift, 0) + 1) - shift;
  }
  // Wished digits win over those worked out. Where they would round a value to 0, more are taken:
  // 0.004 with two digits lies below 0.005 and gets three.
  digits = std::min(options_.digits.value_or(digits), kMostDigits);
  // No tolerance becomes 0.
  if (value > 0 && value < 0.5 * std::pow(10, -digits))
    digits = std::min(static_cast<int>(-std::floor(std::log10(value))), kMostDigits);
  return NumberText(value, digits);
}

}  // namespace kvn::kernel
