#include "kernel/formats/shared/filled_area.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {
namespace {

// Calls f(from, to) for each edge.
template <class F>
void ForEachEdge(const std::vector<Vec2>& outline, F&& f) {
  for (size_t i = 0; i < outline.size(); ++i) f(outline[i], outline[(i + 1) % outline.size()]);
}

double AreaOf(const std::vector<Vec2>& outline) {
  double twice = 0;
  const Vec2 origin = outline[0];
  ForEachEdge(outline, [&](Vec2 from, Vec2 to) {
    const Vec2 a = from - origin, b = to - origin;
    twice += a.x * b.y - a.y * b.x;
  });
  return twice / 2;
}

bool IsWithin(Vec2 point, const std::vector<Vec2>& outline) {
  bool is_within = false;
  ForEachEdge(outline, [&](Vec2 from, Vec2 to) {
    if ((from.y > point.y) == (to.y > point.y)) return;
    if (point.x < from.x + (to.x - from.x) * (point.y - from.y) / (to.y - from.y)) is_within = !is_within;
  });
  return is_within;
}

}  // namespace

Outlines OutlinesOf(Outlines outlines, FillMode mode) {
  std::erase_if(outlines, [](const auto& outline) { return outline.size() < 3; });
  std::vector<size_t> depths;
  for (const auto& outline : outlines)
    depths.push_back(std::ranges::count_if(
        outlines, [&](const auto& other) { return &other != &outline && IsWithin(outline[0], other); }));
  const size_t deepest = mode == FillMode::All ? 0 : mode == FillMode::Outermost ? 1 : outlines.size();
  Outlines counting;
  for (size_t i = 0; i < outlines.size(); ++i) {
    if (depths[i] > deepest) continue;
    const bool is_hole = depths[i] % 2 != 0;
    if ((AreaOf(outlines[i]) < 0) != is_hole) std::ranges::reverse(outlines[i]);
    counting.push_back(std::move(outlines[i]));
  }
  return counting;
}

std::vector<Vec2> LinesWithin(const Outlines& outlines, const HatchLines& lines, size_t most_points) {
  const double length = std::hypot(lines.direction.x, lines.direction.y), distance = std::abs(lines.offset);
  if (!(length > 0) || !(distance > 0)) return {};
  const Vec2 along = lines.direction * (1 / length), across{-along.y, along.x};
  // How far along, and how many lines to the side.
  const auto place_of = [&](Vec2 point) {
    const Vec2 way = point - lines.start;
    return Vec2{way.x * along.x + way.y * along.y, (way.x * across.x + way.y * across.y) / distance};
  };
  std::vector<std::pair<double, double>> crossings;  // the number of the line, and how far along
  for (const std::vector<Vec2>& outline : outlines)
    ForEachEdge(outline, [&](Vec2 start, Vec2 end) {
      Vec2 from = place_of(start), to = place_of(end);
      if (from.y > to.y) std::swap(from, to);
      const double first = std::ceil(from.y), count = std::ceil(to.y) - first;
      if (!(count + static_cast<double>(crossings.size()) <= static_cast<double>(most_points))) {
        crossings.resize(most_points + 1);
        return;
      }
      for (double line = first; line < to.y; ++line)
        crossings.emplace_back(line, from.x + (to.x - from.x) * (line - from.y) / (to.y - from.y));
    });
  if (crossings.size() > most_points) return {};
  std::ranges::sort(crossings);
  std::vector<Vec2> points;
  for (size_t i = 0; i + 1 < crossings.size(); i += 2)
    for (const auto& [line, way] : {crossings[i], crossings[i + 1]})
      points.push_back(lines.start + along * way + across * (line * distance));
  return points;
}

}  // namespace kvn::kernel
