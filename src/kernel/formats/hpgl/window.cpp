/*
 * Cuts lines and areas down to a rectangle. Lines are cut segment by segment, and pieces that
 * still meet are joined again; areas are cut by one side of the rectangle after the other. Points
 * on the border count as inside.
 */
#include "kernel/formats/hpgl/window.h"

#include <algorithm>

namespace kvn::kernel::hpgl {

using Outline = SheetMaker::Outline;

bool Window::Contains(const Outline& outline) const {
  return std::ranges::all_of(outline, [&](Vec2 point) { return Contains(point); });
}

std::vector<Outline> Window::PiecesOf(const Outline& line) const {
  std::vector<Outline> pieces;
  if (line.size() == 1 && Contains(line[0])) return {line};
  for (size_t i = 0; i + 1 < line.size(); ++i) {
    const Vec2 from = line[i], way = line[i + 1] - from;
    double first = 0, last = 1;  // of the way
    const auto cut = [&](double at, double step, double low, double high) {
      if (step == 0) {
        // Nothing moves along this axis, so the segment is wholly in or out; -1 makes first >
        // last.
        if (at < low || at > high) last = -1;
        return;
      }
      // From x = -5 to 15 in a window from 0 to 10, this gives 0.25 and 0.75.
      const auto [enter, leave] = std::minmax({(low - at) / step, (high - at) / step});
      first = std::max(first, enter), last = std::min(last, leave);
    };
    cut(from.x, way.x, min.x, max.x), cut(from.y, way.y, min.y, max.y);
    if (first > last) continue;
    const bool goes_on = first == 0 && !pieces.empty() && pieces.back().back() == from;
    if (!goes_on) pieces.push_back({from + way * first});
    // An uncut end is copied exactly, or the next segment might not equal it and would start a new
    // piece.
    pieces.back().push_back(last == 1 ? line[i + 1] : from + way * last);
  }
  return pieces;
}

Outline Window::PartOf(Outline area) const {
  // Along one side after the other.
  const auto cut = [&](double Vec2::*axis, double limit, bool keeps_less) {
    Outline kept;
    for (size_t i = 0; i < area.size(); ++i) {
      const Vec2 from = area[i], to = area[(i + 1) % area.size()];
      const auto is_in = [&](Vec2 point) { return keeps_less ? point.*axis <= limit : point.*axis >= limit; };
      if (is_in(from)) kept.push_back(from);
      // The two ends lie on different sides of the limit, so the divisor isn't 0.
      if (is_in(from) != is_in(to))
        kept.push_back(from + (to - from) * ((limit - from.*axis) / (to.*axis - from.*axis)));
    }
    area = std::move(kept);
  };
  cut(&Vec2::x, min.x, false), cut(&Vec2::x, max.x, true);
  cut(&Vec2::y, min.y, false), cut(&Vec2::y, max.y, true);
  return area;
}

}  // namespace kvn::kernel::hpgl
