/*
 * Finds orientations, saved views and the last camera in what was drawn, without parsing it from
 * the start. OrientationsIn and SavedViewsIn search for texts that begin with known words, then
 * step to the names, numbers and cameras at fixed distances around them. A candidate whose
 * neighbours don't fit is skipped.
 */
#include "kernel/formats/solidworks/saved_views.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/solidworks/drawn_annotations.h"

namespace kvn::kernel::solidworks {
namespace {

using std::string_view_literals::operator""sv;

// What follows is a text. Only turned cameras have axes.
constexpr size_t kPoseSize = 68, kAxesSize = 72;

// A byte that must be 1, then nine doubles, row by row. The axes are columns: right.y is at(1, 0),
// which lies at byte 1 + 8 * 3 = 25. The third column isn't read.
std::optional<Placement> PoseWithAxes(std::string_view bytes) {
  if (bytes.size() < 1 + kAxesSize || bytes[0] != 1) return {};
  const auto at = [&](size_t row, size_t column) {
    return LittleEndian<double>(bytes, 1 + sizeof(double) * (3 * row + column));
  };
  const Vec3 right{at(0, 0), at(1, 0), at(2, 0)}, up{at(0, 1), at(1, 1), at(2, 1)};
  constexpr double kNear = 1e-3;  // cameras that designers turn lose precision
  // Bytes that only look like a camera hardly ever give two perpendicular unit vectors; NaN fails
  // these comparisons too.
  const bool is_sound =
      std::abs(Dot(right, right) - 1) < kNear && std::abs(Dot(up, up) - 1) < kNear && std::abs(Dot(right, up)) < kNear;
  return is_sound ? std::optional(Placement{{}, right, up}) : std::nullopt;
}

// The camera before a text, and where it begins.
std::pair<Placement, size_t> PoseBefore(std::string_view drawings, size_t text) {
  // With axes the camera begins 140 bytes before the text, otherwise 68: for a text at 1000 that
  // is 860 or 932. SavedViewsIn needs the exact place, since the name of the view ends there.
  constexpr size_t kWhole = kPoseSize + kAxesSize;
  if (text >= kWhole)
    if (const auto pose = PoseWithAxes(drawings.substr(text - kWhole, kWhole))) return {*pose, text - kWhole};
  return {{}, text - std::min(text, kPoseSize)};
}

// Nothing where no text begins.
std::optional<std::string> TextAt(std::string_view drawings, size_t at, size_t* end = nullptr) try {
  Bytes in(drawings.substr(std::min(at, drawings.size())));
  std::string text = ReadText(in);
  if (end) *end = drawings.size() - in.left();
  return text;
} catch (const Unreadable&) {
  return {};
}

// The text that ends there; nothing where none does.
std::optional<std::string> TextBefore(std::string_view drawings, size_t end) {
  constexpr size_t kLongest = 600;
  // The last mark in reach may belong to something else, so its text counts only if it ends
  // exactly at the given place.
  const size_t from = end - std::min(end, kLongest), start = drawings.substr(from, end - from).rfind(kTextMark);
  size_t text_end = 0;
  auto text = start == drawings.npos ? std::nullopt : TextAt(drawings, from + start, &text_end);
  return text_end == end ? text : std::nullopt;
}

// Where texts begin that start with this word. Those that are longer than any name don't count.
std::vector<size_t> TextsWith(std::string_view word, std::string_view drawings) {
  constexpr size_t kBefore = 4;
  std::vector<size_t> found;
  std::string wide;
  // Texts are stored with two bytes for each character, the low one first, so a zero follows each
  // letter of these plain words.
  for (const char c : word) wide += c, wide += '\0';
  // Goes forward, so the places come out in ascending order, which the binary search in
  // SavedViewsIn relies on.
  for (size_t at = drawings.find(wide); at != drawings.npos; at = drawings.find(wide, at + 1))
    if (at >= kBefore && drawings.substr(at - kBefore).starts_with(kTextMark)) found.push_back(at - kBefore);
  return found;
}

}  // namespace

std::vector<Orientation> OrientationsIn(std::string_view drawings) {
  constexpr std::string_view kName = "name=";
  constexpr size_t kBeforeText = 16;  // the number and three marks
  std::vector<Orientation> found;
  for (const size_t at : TextsWith(kName, drawings)) {
    size_t end = 0;
    const auto text = TextAt(drawings, at, &end);
    if (!text || at < kBeforeText) continue;
    std::string name = text->substr(kName.size());
    // The name stands twice: for "name=*Front", a text "*Front" has to end 16 bytes earlier. The
    // number is the first thing in that gap.
    if (TextBefore(drawings, at - kBeforeText) != name) continue;
    found.push_back({std::move(name), LittleEndian<uint32_t>(drawings, at - kBeforeText),
                     PoseWithAxes(drawings.substr(end)).value_or(Placement())});
  }
  return found;
}

std::vector<SavedView> SavedViewsIn(std::string_view drawings) {
  std::vector<SavedView> found;
  const std::vector<size_t> sheets = TextsWith("templatewidth=", drawings);
  for (const size_t at : TextsWith("IdsToShow=", drawings)) {
    const auto sheet = std::ranges::lower_bound(sheets, at);  // the last one before; a small picture stands between
    if (sheet == sheets.begin()) continue;
    const auto [pose, start] = PoseBefore(drawings, *std::prev(sheet));
    const auto name = TextBefore(drawings, start), numbers = TextAt(drawings, at);
    if (!name || !numbers) continue;
    SavedView& view = found.emplace_back(SavedView{*name, {}, pose});
    // Each pass reads a number, and the step of the loop skips the one character behind it: "3,7"
    // gives 3 and 7. Anything else ends the list, and the view keeps what it has.
    const char *text = numbers->data() + numbers->find('=') + 1, *const end = numbers->data() + numbers->size();
    for (uint32_t number = 0; text < end; ++text) {
      const auto [behind, error] = std::from_chars(text, end, number);
      if (error != std::errc()) break;
      view.orientations.insert(number);
      text = behind;
    }
  }
  return found;
}

Placement LastPoseIn(std::string_view drawings) {
  // Cut off at the first annotation, so that no text within annotations is taken. A camera without
  // axes gives the default placement.
  const std::string_view before = drawings.substr(0, FirstAnnotationIn(drawings));
  const size_t text = before.rfind("\xFF\xFE\xFF\0"sv);
  return text == before.npos ? Placement() : PoseBefore(before, text).first;
}

}  // namespace kvn::kernel::solidworks
