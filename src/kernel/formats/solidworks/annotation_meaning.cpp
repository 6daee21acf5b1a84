/*
 * Finds out what a drawn annotation says and makes markup of it: a dimension, a tolerance frame, a
 * datum or, where nothing else fits, a note. Its texts are first sorted into lines by where they
 * stand, then trimmed and joined. The kinds are tried in a fixed order, and the first that fits
 * wins. What a frame can't take is kept as text beside it. The joined lines also give the markup
 * its name.
 */
#include "kernel/formats/solidworks/annotation_meaning.h"

#include <algorithm>
#include <charconv>

#include "base/text.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"

namespace kvn::kernel::solidworks {
namespace {

// The lines of a text, from top to bottom.
std::vector<std::vector<const DrawnText*>> LinesOf(const DrawnAnnotation& drawn, double scale, const Placement& seen) {
  if (drawn.texts.empty()) return {};
  // The first text sets the directions for all, so that levels can be compared.
  const Vec3 right = drawn.texts[0].plane ? drawn.texts[0].plane->x : seen.x,
             up = drawn.texts[0].plane ? drawn.texts[0].plane->y : seen.y;
  // What is returned points into the drawn annotation, which has to outlive it.
  std::vector<const DrawnText*> texts;
  double height = 0;
  for (const DrawnText& text : drawn.texts) {
    texts.push_back(&text);
    height = std::max(height, text.is_sign ? text.size : text.size * kScreen * kLine * scale);
  }
  // Negated, so that the highest text comes first.
  const auto level = [&](const DrawnText* text) { return -Dot(text->corner, up); };
  std::vector<const DrawnText*> sorted = texts;
  std::ranges::stable_sort(sorted, {}, level);
  constexpr double kGap = 0.75;  // tolerances stand half a line above and below
  std::vector<std::vector<const DrawnText*>> lines(1);
  for (size_t i = 0; i < sorted.size(); ++i) {
    // Measured from the text before, not from the start of the line: with a height of 1, levels 0,
    // 0.5 and 1 stay together, and 2 begins a new line.
    if (i > 0 && level(sorted[i]) - level(sorted[i - 1]) > kGap * height) lines.emplace_back();
    lines.back().push_back(sorted[i]);
  }
  // Only notes have the numbers of their lines behind them.
  const bool is_note = std::ranges::none_of(texts, &DrawnText::is_sign) && !drawn.is_dimension;
  for (auto& line : lines)
    if (is_note) std::ranges::stable_sort(line, {}, [&](const DrawnText* text) { return Dot(text->corner, right); });
    else std::ranges::sort(line);  // as they follow each other
  return lines;
}

// "12.5" and "±0.3" become "12.5±0.3", but "4X" and "12.5" become "4X 12.5".
std::string Joined(const std::vector<std::string>& texts) {
  std::string joined;
  for (const std::string& text : texts)
    joined += (joined.empty() || joined.ends_with('+') || text.starts_with("±") ? "" : " ") + text;
  return joined;
}

// "144.4±0.5", "4X ⌀ 12.5±0.3"; of others, such as of depths, the text is all that there is.
Ref<Markup> DimensionOf(const std::string& text) {
  auto dimension = Make<DimensionMarkup>();
  std::string plain = text;
  std::ranges::replace(plain, ',', '.');  // of decimals, in some languages
  // A view into the changed copy, cut from the front as parts are understood. What is left at the
  // end decides whether the text was understood.
  std::string_view rest = Trimmed(plain);
  const auto number = [&]() -> std::optional<double> {
    double value = 0;
    const char *const begin = rest.data(), *const end = begin + rest.size();
    const auto [behind, error] = std::from_chars(begin, end, value, std::chars_format::fixed);
    if (error != std::errc()) return {};
    rest.remove_prefix(static_cast<size_t>(behind - begin));
    return value;
  };
  // Blanks in front are dropped even if the word isn't there.
  const auto pass = [&](std::string_view word) {
    rest = Trimmed(rest);
    if (!rest.starts_with(word)) return false;
    rest = Trimmed(rest.substr(word.size()));
    return true;
  };
  // A count such as "4X" is told from a value by the X right behind its digits: in "144.4" a point
  // follows, and nothing is taken.
  const size_t digits = rest.find_first_not_of("0123456789");
  if (digits != rest.npos && digits > 0 && rest[digits] == 'X') {
    dimension->prefix = std::string(rest.substr(0, digits + 1));
    rest.remove_prefix(digits + 1);
  }
  constexpr uint32_t kDiameterSign = 27, kRadiusSign = 41;
  // Only the S goes, since the diameter sign is still needed by the next step.
  if (rest = Trimmed(rest); rest.starts_with("S ⌀")) dimension->prefix += 'S', rest.remove_prefix(1);
  if (pass("⌀")) dimension->dimension_type = DimensionType::Diameter, dimension->symbol = kDiameterSign;
  else if (pass("R")) dimension->dimension_type = DimensionType::Radius, dimension->symbol = kRadiusSign;
  const std::optional<double> value = number();
  if (value) {
    dimension->value = *value;
    dimension->first_value = Make<DimensionValue>();
    dimension->first_value->value = *value;
    if (pass("°")) dimension->dimension_type = DimensionType::Angle;
    if (pass("±")) {
      const double tolerance = number().value_or(0);
      dimension->first_value->upper_tolerance = tolerance, dimension->first_value->lower_tolerance = -tolerance;
      pass("°");
    }
  }
  // One word too many, as in "12.5 THRU", and the half-filled dimension is dropped for a new one
  // that holds the text as it was, commas included.
  if (value && Trimmed(rest).empty()) return dimension;
  dimension = Make<DimensionMarkup>();
  dimension->prefix = text;
  return dimension;
}

bool IsLabel(std::string_view text) {
  return !text.empty() && text.size() <= 2 && std::ranges::all_of(text, [](char c) { return c >= 'A' && c <= 'Z'; });
}

// "⌖", "⌀", "0.5", "A", "B"; null for lines without such a sign. What else there is, goes to the others.
Ref<FeatureControlFrame> FrameIn(const std::vector<std::vector<std::string>>& lines, std::vector<std::string>& others) {
  std::vector<std::string> all;
  for (const std::vector<std::string>& line : lines) {
    bool is_frame = false, has_value = false;
    for (const std::string& text : line) {
      // An empty text has a null character here and so isn't a value.
      const bool is_value = text[0] >= '0' && text[0] <= '9';
      // A text that makes a frame by itself opens it, and those behind it on the line belong to it
      // up to a second value: of "⌖", "0.5", "0.2" the last goes to the others.
      if (!is_frame) is_frame = FrameOf({text}) != nullptr;
      else if (is_value && std::exchange(has_value, true)) is_frame = false;  // a second line below the same sign
      (is_frame ? all : others).push_back(text);
    }
  }
  return FrameOf(all);
}

}  // namespace

Ref<Markup> MeaningOf(const DrawnAnnotation& drawn, double scale, const Placement& seen) {
  std::vector<std::vector<std::string>> lines;
  std::vector<std::string> texts, others;
  for (const auto& line : LinesOf(drawn, scale, seen)) {
    std::vector<std::string>& words = lines.emplace_back();
    for (const DrawnText* text : line) {
      words.emplace_back(Trimmed(text->text));
      // ".5" becomes "0.5", as FrameIn knows values by their first digit.
      if (words.back().starts_with('.')) words.back().insert(0, "0");
    }
    texts.push_back(Joined(words));
  }
  Ref<Markup> markup;
  // A lone label within a box and nothing more stays a note; a datum needs further shapes.
  constexpr size_t kBox = 4;  // lines
  if (drawn.is_dimension) {
    markup = DimensionOf(Joined(texts));
  } else if (const Ref<FeatureControlFrame> frame = FrameIn(lines, others)) {
    auto gdt = Make<GdtMarkup>();
    gdt->tolerances.push_back(frame);
    gdt->texts[0] = Joined(others);
    markup = gdt;
  } else if (texts.size() == 1 && IsLabel(texts[0]) && drawn.shapes.size() > kBox) {
    auto datum = Make<DatumMarkup>();
    datum->upper_text = texts[0];
    markup = datum;
  } else {
    auto note = Make<TextMarkup>();
    note->texts = texts;
    markup = note;
    // A note is named by its first line only. It has its own copy of the lines by now.
    texts.resize(std::min<size_t>(texts.size(), 1));
  }
  markup->set_name(Joined(texts));
  return markup;
}

}  // namespace kvn::kernel::solidworks
