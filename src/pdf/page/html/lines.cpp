/*
 * Collects the borders of boxes as single strokes and draws them together. AddBox only stores
 * them, relative to an origin that Draw is given later. Draw first lets Joined merge what
 * continues or covers another stroke, then closes the corners, and paints one path for each look.
 * Strokes meet only where their coordinates are exactly equal.
 */
#include "pdf/page/html/lines.h"

#include <algorithm>
#include <map>
#include <tuple>

namespace kvn::pdf::html {

using pdflib::Rectangle;

void Lines::AddBox(const Rectangle& box, const std::array<Line, 4>& lines, const pdflib::Color& color, bool within) {
  // Within the box a line moves in by half its width, so that its outer side lies on the edge: one
  // 2 wide on a left edge at 0 runs at 1. Otherwise it is centred on the edge, where that of a
  // neighbour can fall on it.
  const auto half = [&](Look::Side side) { return within ? lines[side].width() / 2 : 0; };
  const double left = box.left + half(Look::kLeft), right = box.right - half(Look::kRight),
               top = box.top - half(Look::kTop), bottom = box.bottom + half(Look::kBottom);
  const auto add = [&](Look::Side side, bool is_upright, double at, double begin, double end) {
    const Line& line = lines[side];
    if (line.width() > 0)
      strokes_.push_back({is_upright, at, begin, end, line.width(), line.style, line.color.value_or(color)});
  };
  add(Look::kTop, false, top, left, right);
  add(Look::kBottom, false, bottom, left, right);
  add(Look::kLeft, true, left, bottom, top);
  add(Look::kRight, true, right, bottom, top);
}

std::vector<Lines::Stroke> Lines::Joined(std::vector<Stroke> strokes) {
  // Joining compares each stroke only with the last one kept, so those on one line must come one
  // after another, ordered by where they begin.
  std::ranges::stable_sort(strokes, {}, [](const Stroke& s) { return std::tuple(s.is_upright, s.at, s.begin, s.end); });
  std::vector<Stroke> joined;
  for (const Stroke& stroke : strokes) {
    Stroke* const last = joined.empty() ? nullptr : &joined.back();
    const bool is_beside = last && last->is_upright == stroke.is_upright && last->at == stroke.at;
    // Strokes of one look that touch or overlap become one: 0 to 50 and 50 to 80 give 0 to 80. Of
    // different ones with the same ends the thicker stays, and at equal width the earlier.
    if (is_beside && last->IsLike(stroke) && last->end >= stroke.begin) last->end = std::max(last->end, stroke.end);
    else if (is_beside && last->begin == stroke.begin && last->end == stroke.end)
      *last = stroke.width > last->width ? stroke : *last;
    else joined.push_back(stroke);
  }
  return joined;
}

void Lines::Draw(pdflib::Content& content, double x, double y) const {
  const std::vector<Stroke> strokes = Joined(strokes_);
  // Level lines reach around the corners that upright ones leave.
  std::map<std::pair<double, double>, double> corners;
  for (const Stroke& stroke : strokes)
    if (stroke.is_upright)
      for (const double end : {stroke.begin, stroke.end}) {
        // Keyed by the x and y of the end. Where several upright lines meet, the thickest decides:
        // at one 2 wide, a level line reaches 1 further and fills the corner.
        double& half = corners[{stroke.at, end}];
        half = std::max(half, stroke.width / 2);
      }
  const auto reach = [&](double end, double at) {
    const auto corner = corners.find({end, at});
    return corner == corners.end() ? 0 : corner->second;
  };
  // The thinnest first, all of a look together.
  std::map<std::tuple<double, Line::Style, double, double, double>, pdflib::Path> paths;
  for (const Stroke& s : strokes) {
    // The map is sorted by width first, so thick lines are painted last and lie on top.
    pdflib::Path& path = paths[{s.width, s.style, s.color.red, s.color.green, s.color.blue}];
    if (s.is_upright) path.MoveTo(x + s.at, y + s.begin).LineTo(x + s.at, y + s.end);
    else path.MoveTo(x + s.begin - reach(s.begin, s.at), y + s.at).LineTo(x + s.end + reach(s.end, s.at), y + s.at);
  }
  for (const auto& [look, path] : paths) {
    const auto& [width, style, red, green, blue] = look;
    pdflib::PathStyle drawn{.stroke = pdflib::Color{red, green, blue}, .line_width = width};
    // Dashes grow with the line: one 2 wide has dashes of 6 with gaps of 4.
    if (style == Line::kDashed) drawn.dashes = {3 * width, 2 * width};
    if (style == Line::kDotted) drawn.dashes = {width, width};
    content.Draw(path, drawn);
  }
}

}  // namespace kvn::pdf::html
