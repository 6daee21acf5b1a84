#include "kernel/fonts/reading_order.h"

#include <harfbuzz/hb.h>

#include <algorithm>

#include "base/text.h"

namespace kvn::kernel::fonts {
namespace {

enum class Direction : uint8_t { None, Left, Right, Number };

Direction DirectionOf(char32_t character) {
  hb_unicode_funcs_t* const unicode = hb_unicode_funcs_get_default();
  if (hb_unicode_general_category(unicode, character) == HB_UNICODE_GENERAL_CATEGORY_DECIMAL_NUMBER)
    return Direction::Number;
  const hb_script_t script = hb_unicode_script(unicode, character);
  if (script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED) return Direction::None;
  return hb_script_get_horizontal_direction(script) == HB_DIRECTION_RTL ? Direction::Right : Direction::Left;
}

bool IsOneOf(char32_t character, std::u32string_view characters) {
  return characters.find(character) != characters.npos;
}

// Signs that belong to a number: points within, units and the like beside it.
void JoinSignsToNumbers(std::u32string_view text, std::vector<Direction>& directions) {
  const auto is_number = [&](size_t i) { return i < text.size() && directions[i] == Direction::Number; };
  for (size_t i = 0; i < text.size(); ++i) {
    const bool after = i > 0 && is_number(i - 1), before = is_number(i + 1);
    if ((after && before && IsOneOf(text[i], U".,:/")) ||
        ((after || before) && IsOneOf(text[i], U"%#$+-\u00B0\u20AC\u00A3\u00A5")))
      directions[i] = Direction::Number;
  }
}

Direction SideOf(Direction direction) { return direction == Direction::Number ? Direction::Right : direction; }

// Both brackets of a pair go with the line, unless all within runs the other way and so does what's before them.
void JoinBrackets(std::u32string_view text, std::vector<Direction>& directions, Direction line) {
  const Direction other = line == Direction::Left ? Direction::Right : Direction::Left;
  std::vector<size_t> opened;
  for (size_t i = 0; i < text.size(); ++i) {
    if (IsOneOf(text[i], U"([{")) opened.push_back(i);
    if (opened.empty() || hb_unicode_mirroring(hb_unicode_funcs_get_default(), text[opened.back()]) != text[i])
      continue;
    const auto begin = directions.begin() + static_cast<long>(opened.back()),
               end = directions.begin() + static_cast<long>(i);
    opened.pop_back();
    const auto runs = [](Direction wanted) { return [=](Direction direction) { return SideOf(direction) == wanted; }; };
    if (std::any_of(begin, end, runs(line))) {
      *begin = *end = line;
    } else if (std::any_of(begin, end, runs(other))) {
      auto before = std::make_reverse_iterator(begin);
      while (before != directions.rend() && *before == Direction::None) ++before;
      *begin = *end = before != directions.rend() && SideOf(*before) == other ? other : line;
    }
  }
}

// What stands between two letters of one direction goes with them, all else with the line.
void JoinNeighbors(std::vector<Direction>& directions, Direction line) {
  for (size_t begin = 0, end = 0; begin < directions.size(); begin = end + 1) {
    for (end = begin; end < directions.size() && directions[end] == Direction::None;) ++end;
    const Direction before = begin > 0 ? SideOf(directions[begin - 1]) : line,
                    after = end < directions.size() ? SideOf(directions[end]) : line;
    for (size_t i = begin; i < end; ++i) directions[i] = before == after ? before : line;
  }
}

}  // namespace

std::u32string CharactersOf(std::string_view text) {
  const auto as_utf16 = Utf8ToUtf16(text);
  const std::u16string units = as_utf16 ? *as_utf16 : Utf8ToUtf16(ToUtf8(text)).value_or(u"");
  std::u32string characters;
  for (size_t i = 0; i < units.size(); ++i) {
    char32_t character = units[i];
    if (character >= 0xD800 && character < 0xDC00 && i + 1 < units.size())
      character = 0x10000 + ((character - 0xD800) << 10) + (units[++i] - 0xDC00u);
    characters += character < 0x20 ? U' ' : character;
  }
  return characters;
}

std::vector<uint32_t> ScriptsOf(std::u32string_view text) {
  std::vector<uint32_t> scripts;
  hb_script_t last = HB_SCRIPT_COMMON;
  for (const char32_t character : text) {
    const hb_script_t script = hb_unicode_script(hb_unicode_funcs_get_default(), character);
    if (script != HB_SCRIPT_COMMON && script != HB_SCRIPT_INHERITED && script != HB_SCRIPT_UNKNOWN) last = script;
    scripts.push_back(last);
  }
  return scripts;
}

bool IsMark(char32_t character) {
  const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), character);
  return category == HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK ||
         category == HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK || category == HB_UNICODE_GENERAL_CATEGORY_FORMAT;
}

// The levels of Unicode's rules, without its characters that embed one direction in another: the first letter gives the
// direction of the line, and numbers run from left to right everywhere. Signs before numbers stay there (-5), which
// Unicode moves behind them.
std::vector<uint8_t> LevelsOf(std::u32string_view text) {
  std::vector<Direction> directions(text.size());
  for (size_t i = 0; i < text.size(); ++i)
    directions[i] = i > 0 && IsMark(text[i]) ? directions[i - 1] : DirectionOf(text[i]);
  std::vector<uint8_t> levels(text.size());
  if (std::ranges::find(directions, Direction::Right) == directions.end()) return levels;

  const Direction line = *std::ranges::find_if(
      directions, [](Direction direction) { return direction == Direction::Left || direction == Direction::Right; });
  JoinSignsToNumbers(text, directions);
  Direction last = line;
  for (Direction& direction : directions) {
    if (direction == Direction::Number && last == Direction::Left) direction = Direction::Left;
    if (direction == Direction::Left || direction == Direction::Right) last = direction;
  }
  JoinBrackets(text, directions, line);
  JoinNeighbors(directions, line);
  for (size_t i = 0; i < text.size(); ++i)
    levels[i] = directions[i] == Direction::Right ? 1 : directions[i] == line ? 0 : 2;
  return levels;
}

void PutInVisualOrder(std::vector<TextPiece>& pieces) {
  for (uint8_t level = 2; level > 0; --level) {
    const auto is_deep = [&](const TextPiece& piece) { return piece.level >= level; };
    for (auto begin = pieces.begin(); begin != pieces.end();) {
      begin = std::find_if(begin, pieces.end(), is_deep);
      const auto end = std::find_if_not(begin, pieces.end(), is_deep);
      std::reverse(begin, end);
      begin = end;
    }
  }
}

}  // namespace kvn::kernel::fonts
