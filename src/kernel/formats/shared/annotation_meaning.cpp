/*
 * Works out what the text of an annotation says and returns it as markup of the fitting class.
 * MeaningOf gets lines made of cells, joins them to plain text and chooses by kind. Dimensions go
 * through DimensionFrom to DimensionText, which reads from front to back and gives up when the
 * measured number isn't certain; then plain markup comes back that has only its type. Tolerance
 * frames go through FrameIn, which parts the signs and values of the frame from the text around
 * them.
 */
#include "kernel/formats/shared/annotation_meaning.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/symbols.h"

namespace kvn::kernel {
namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

struct DimensionSign {
  std::string_view text;
  DimensionType type;
  uint32_t symbol;  // of the interface's KVNMarkupSymbol
};
constexpr DimensionSign kDimensionSigns[] = {
    {"S⌀", DimensionType::Diameter, 40}, {"S ⌀", DimensionType::Diameter, 40}, {"⌀", DimensionType::Diameter, 27},
    {"Ø", DimensionType::Diameter, 27},  {"∅", DimensionType::Diameter, 27},   {"SR", DimensionType::Radius, 42},
    {"CR", DimensionType::Radius, 43},   {"R", DimensionType::Radius, 41},     {"□", DimensionType::Length, 38}};

// What stands before a size, without a number of its own: "TYP R5", "M12", "⌴ ⌀9".
constexpr std::string_view kThread = "M", kWords[] = {kThread, "TYP", "REF", "MIN", "MAX", "⌴", "⌵", "↧"};

// rest_ is the part still to be read, and the steps of Read take their pieces off its front.
// ReadSign, ReadTolerance and ReadOtherLimit put it back when a try fails, so that the next step
// starts from the same place.
class DimensionText {
 public:
  // Decimals have a comma in some languages.
  explicit DimensionText(std::string_view text) : text_(Trimmed(text)) {
    for (size_t i = 1; i + 1 < text_.size(); ++i)
      if (text_[i] == ',' && IsDigit(text_[i - 1]) && IsDigit(text_[i + 1])) text_[i] = '.';
    rest_ = text_;
  }
  // rest_ and behind_ point into text_, so the views of a copy would still look into the text of
  // the original.
  DimensionText(const DimensionText&) = delete;

  // Null where it isn't sure which number is measured.
  Ref<DimensionMarkup> Read() {
    auto dimension = Make<DimensionMarkup>();
    dimension->prefix = ReadCount();
    const bool is_basic = Pass("["), is_auxiliary = !is_basic && Pass("(");
    ReadSign(*dimension);
    const std::optional<Number> number = ReadNumber();
    if (!number || GoesOn(*number, dimension->dimension_type)) return nullptr;
    dimension->first_value = Make<DimensionValue>();
    DimensionValue& value = *dimension->first_value;
    value.value = number->value;
    if (Pass("°")) dimension->dimension_type = DimensionType::Angle;
    if (dimension->dimension_type == DimensionType::Angle && StartsWithNumber()) return nullptr;  // minutes
    // Tolerances are tried first. One signed number alone isn't a tolerance, so the "-12.5" of
    // "12.3-12.5" is put back and then read as the other limit.
    if (!ReadTolerance(value)) ReadOtherLimit(*number, value);
    if (dimension->dimension_type == DimensionType::Angle) {
      value.format = Make<DimensionValueFormat>();
      value.format->kind_of_value = DimensionValueFormat::kAngle;
    }
    // Copied only now, since ReadOtherLimit may have moved the value to the middle of two limits.
    dimension->value = value.value;
    if (is_basic && Pass("]")) dimension->prefix += '[', dimension->suffix = "]";
    if (is_auxiliary && Pass(")")) dimension->prefix += '(', dimension->suffix = ")";
    // What wasn't understood stays readable behind the value: "5 DEEP" gives 5 with the suffix
    // "DEEP".
    dimension->suffix += rest_;
    return dimension;
  }

 private:
  struct Number {
    double value;
    // Digits written behind the point, which the value alone doesn't tell: 2 for "12.50".
    size_t decimals;
  };

  bool Pass(std::string_view word) {
    if (!rest_.starts_with(word)) return false;
    PassTo(word.size());
    return true;
  }
  void PassTo(size_t at) { rest_ = Trimmed(rest_.substr(at)); }

  bool StartsWithNumber() const {
    return !rest_.empty() && (IsDigit(rest_[0]) || (rest_.size() > 1 && rest_[0] == '.' && IsDigit(rest_[1])));
  }

  // What follows stays as it is: a space tells "1 1/2" from "11/2".
  std::optional<Number> ReadNumber() {
    if (!StartsWithNumber()) return {};
    const char *const begin = rest_.data(), *const end = begin + rest_.size();
    double value = 0;
    const auto [behind, error] = std::from_chars(begin, end, value, std::chars_format::fixed);
    if (error != std::errc()) return {};
    const char* const point = std::find(begin, behind, '.');
    behind_ = rest_.substr(static_cast<size_t>(behind - begin));
    rest_ = Trimmed(behind_);
    return Number{value, point == behind ? 0 : static_cast<size_t>(behind - point) - 1};
  }

  // "4X ⌀5", but not the length of "2X45°".
  std::string ReadCount() {
    const size_t end = std::min(rest_.find_first_not_of("0123456789"), rest_.size());
    if (end == 0 || end == rest_.size() || (rest_[end] != 'X' && rest_[end] != 'x')) return {};
    // In "2X45°" a digit follows the X, so no count is taken: the number read later is 2, and
    // "X45°" ends up in the suffix.
    if (end + 1 < rest_.size() && (IsDigit(rest_[end + 1]) || IsLetter(rest_[end + 1]))) return {};
    const std::string count(rest_.substr(0, end + 1));
    PassTo(end + 1);
    return count;
  }

  // Moves known words into the prefix until a number comes, or a sign right before one. From "TYP
  // R5" it takes TYP first, then R makes it a radius. An unknown word stops it; ReadNumber then
  // finds nothing, and Read gives null.
  void ReadSign(DimensionMarkup& dimension) {
    while (!StartsWithNumber()) {
      const std::string_view before = rest_;
      const auto* const sign = std::ranges::find_if(kDimensionSigns, [&](const DimensionSign& known) {
        rest_ = before;
        // Without a number behind the sign, the R of "REF 5" would pass for a radius. A match
        // leaves rest_ behind the sign, while each miss starts over from before.
        return Pass(known.text) && StartsWithNumber();
      });
      if (sign != std::end(kDimensionSigns)) {
        dimension.dimension_type = sign->type, dimension.symbol = sign->symbol;
        return;
      }
      rest_ = before;
      const size_t end = std::min(rest_.find_first_of(" 0123456789."), rest_.size());
      const std::string word(rest_.substr(0, end));
      if (std::ranges::find(kWords, word) == std::end(kWords)) return;
      if (word == kThread) dimension.dimension_type = DimensionType::Diameter;
      dimension.prefix += (dimension.prefix.empty() ? "" : " ") + word;
      PassTo(end);
    }
  }

  // "1/4", "10-32", "1 1/2", "5:1": fractions, threads and scales begin with a number that isn't what is measured.
  bool GoesOn(const Number& number, DimensionType type) const {
    // Only whole numbers without a sign are doubted. In "1 1/2" the rest is "1/2", with just
    // digits before the slash, so the 1 isn't the size; in "5 +0.1/-0.2" the plus before the slash
    // shows that something else follows.
    if (number.decimals > 0 || behind_.size() < 2 || type != DimensionType::Distance) return false;
    if (std::string_view("/-:").find(behind_[0]) != std::string_view::npos) return IsDigit(behind_[1]);
    const size_t slash = rest_.find('/');
    return slash != rest_.npos && slash > 0 && std::ranges::all_of(rest_.substr(0, slash), IsDigit);
  }

  // With its sign; only 0 needs none.
  std::optional<double> ReadSigned() {
    const bool is_plus = Pass("+"), is_minus = !is_plus && (Pass("-") || Pass("−"));
    const std::optional<Number> number = ReadNumber();
    if (!number || (!is_plus && !is_minus && number->value != 0)) return {};
    Pass("°");
    return is_minus ? -number->value : number->value;
  }

  // "±0.3", "+0.1 -0.2", "+0.1/-0", "+.002 0".
  bool ReadTolerance(DimensionValue& value) {
    const std::string_view before = rest_;
    std::optional<double> first, second;
    if (Pass("±") || Pass("+/-")) {
      if (const std::optional<Number> both = ReadNumber()) first = both->value, second = -both->value;
      Pass("°");
    } else if ((first = ReadSigned())) {
      Pass("/");
      second = ReadSigned();
    }
    if (!second) return rest_ = before, false;
    // Sorted, since either may be written first: "-0.2 +0.1" gives 0.1 as upper and -0.2 as lower
    // tolerance.
    value.upper_tolerance = std::max(*first, *second), value.lower_tolerance = std::min(*first, *second);
    return true;
  }

  // "12.5 12.3": limits alone, written alike; between a hyphen and further sizes too: "12.3 - 12.5 ↧ 4". The value is
  // their middle.
  void ReadOtherLimit(const Number& first, DimensionValue& value) {
    constexpr double kNear = 0.2;  // as part of the size
    const std::string_view before = rest_;
    const bool is_range = !Pass("/") && Pass("-");
    const std::optional<Number> second = ReadNumber();
    // Limits need the same number of decimals, at least one, and may differ by a fifth of the
    // first at most. "12.5 12.3" gives 12.4 with 0.1 either way, but in "12.5 3.0" they are too
    // far apart, so 3.0 is put back and goes to the suffix.
    if (!second || (!rest_.empty() && !is_range) || first.decimals == 0 || first.decimals != second->decimals ||
        std::abs(first.value - second->value) > kNear * first.value) {
      rest_ = before;
      return;
    }
    value.value = (first.value + second->value) / 2;
    value.upper_tolerance = std::abs(first.value - second->value) / 2, value.lower_tolerance = -value.upper_tolerance;
  }

  std::string text_;
  std::string_view rest_, behind_;
};

// Frames with several rows may have one sign beside all of them: it counts for each.
std::vector<std::vector<std::string>> WithOwnSigns(std::vector<std::vector<std::string>> lines) {
  const auto is_row = [](const std::vector<std::string>& line) {
    return !line.empty() && (line[0].starts_with("⌀") || IsDigit(line[0][0]) || line[0][0] == '.');
  };
  for (size_t i = 1; i + 1 < lines.size(); ++i) {
    // Only a sign alone in its line, right between two rows that begin with values, is shared out:
    // "0.5 A", "⌖", "0.2" becomes "⌖ 0.5 A", "⌖ 0.2".
    if (lines[i].size() != 1 || !FrameOf(lines[i]) || !is_row(lines[i - 1]) || !is_row(lines[i + 1])) continue;
    for (const size_t row : {i - 1, i + 1}) lines[row].insert(lines[row].begin(), lines[i][0]);
    lines.erase(lines.begin() + static_cast<ptrdiff_t>(i));
  }
  return lines;
}

// "⌖", "⌀", "0.5", "A", "B" of all frames; null where no line has such a sign. What else there is, goes to the others.
Ref<FeatureControlFrame> FrameIn(const std::vector<std::vector<std::string>>& lines, std::vector<std::string>& others) {
  std::vector<std::string> all;
  for (const std::vector<std::string>& line : WithOwnSigns(lines)) {
    // Each line starts outside the frame: its pieces go to the others until one of them is a frame
    // sign by itself.
    bool is_frame = false, has_value = false;
    for (const std::string& cell : line)
      for (const std::string& piece : SignsAndTextsIn(cell)) {
        const std::string text(Trimmed(piece));
        if (text.empty()) continue;
        // A number after Ⓟ or Ⓤ belongs to that sign and isn't a second value: in "⌖ 0.5 Ⓟ 20 A"
        // the 20 stays in the frame.
        const bool has_sign = !all.empty() && (all.back() == "Ⓟ" || all.back() == "Ⓤ");  // of its own
        const bool is_value = !has_sign && (IsDigit(text[0]) || text[0] == '.');
        if (!is_frame) is_frame = FrameOf({text}) != nullptr;
        else if (is_value && std::exchange(has_value, true)) is_frame = false;  // a second line below the same sign
        (is_frame ? all : others).push_back(text);
      }
  }
  return FrameOf(all);
}

}  // namespace

// Empty lines in between are kept, blank ones at the end dropped: the lines "a", "", "b", "" give
// "a", "", "b".
std::vector<std::string> LinesOf(std::string_view text) {
  std::vector<std::string> lines;
  for (size_t begin = 0; begin < text.size();) {
    const size_t end = std::min(text.find('\n', begin), text.size());
    lines.emplace_back(text.substr(begin, end - begin));
    begin = end + 1;
  }
  while (!lines.empty() && Trimmed(lines.back()).empty()) lines.pop_back();
  return lines;
}

// Empty texts add no blank of their own: "a", "", "b" gives "a b".
std::string Joined(const std::vector<std::string>& texts) {
  std::string joined;
  for (const std::string& text : texts) joined += (joined.empty() || text.empty() ? "" : " ") + text;
  return joined;
}

Ref<Markup> DimensionFrom(std::string_view text) {
  if (const Ref<DimensionMarkup> dimension = DimensionText(text).Read()) return Ref<Markup>(dimension.get());
  auto markup = Make<Markup>();
  markup->SetType(MarkupType::Dimension);
  return markup;
}

Ref<Markup> MeaningOf(AnnotationKind kind, const std::vector<std::vector<std::string>>& lines) {
  std::vector<std::string> texts, others;
  for (const std::vector<std::string>& line : lines) texts.push_back(Joined(line));
  const std::string all = Joined(texts);
  switch (kind) {
    case AnnotationKind::Dimension:
      return DimensionFrom(all);
    case AnnotationKind::Datum:
    case AnnotationKind::DatumTarget: {
      auto datum = Make<DatumMarkup>();
      if (kind == AnnotationKind::Datum) datum->upper_text = all;
      else datum->lower_text = all, datum->MakeTarget(false);
      return datum;
    }
    case AnnotationKind::ToleranceFrame: {
      auto gdt = Make<GdtMarkup>();
      const Ref<FeatureControlFrame> frame = FrameIn(lines, others);
      if (frame) gdt->tolerances.push_back(frame);
      // With a frame, only the text left over is kept, as the frame has the rest. Without one the
      // whole text stays, so that nothing gets lost.
      gdt->texts[0] = frame ? Joined(others) : all;
      return gdt;
    }
    case AnnotationKind::SurfaceFinish: {
      auto roughness = Make<RoughnessMarkup>();
      roughness->texts.back() = all;
      return roughness;
    }
    case AnnotationKind::Note: {
      auto note = Make<TextMarkup>();
      // Notes alone keep their lines apart.
      note->texts = texts;
      return note;
    }
    case AnnotationKind::Other:
      break;
  }
  auto markup = Make<Markup>();
  markup->SetType(MarkupType::Other);
  return markup;
}

}  // namespace kvn::kernel
