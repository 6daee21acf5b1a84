#include "kernel/formats/shared/filled_area.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "kernel/geometry/plane_vector.h"
#include "kernel/graphics/tables.h"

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
  ForEachEdge(outline, [&](Vec2 from, Vec2 to) { twice += Cross(from - origin, to - origin); });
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

// Calls f(from, to) for the dashes of a line between two places of it, the whole without any. Dashes count from 0. False
// when f doesn't go on.
template <class F>
bool ForEachDash(double begin, double end, std::span<const float> dashes, F&& f) {
  const double period = std::accumulate(dashes.begin(), dashes.end(), 0.);
  if (!(period > 1e-6 * std::max(std::abs(begin), std::abs(end)))) return f(begin, end);  // too fine, or without any
  constexpr double kDot = 0.02, kNothing = 1e-6;  // of the period: dots have no length, but shall be seen
  for (double start = std::floor(begin / period) * period; start < end; start += period) {
    double at = start;
    for (size_t i = 0; i < dashes.size(); at += dashes[i++]) {
      const double from = std::max(at, begin), to = std::min(at + std::max<double>(dashes[i], kDot * period), end);
      if (i % 2 == 0 && to - from > kNothing * period && !f(from, to)) return false;
    }
  }
  return true;
}

}  // namespace

Outlines OutlinesOf(Outlines outlines, FillMode mode) {
  std::erase_if(outlines, [](const auto& outline) { return outline.size() < 3; });
  constexpr size_t kMost = 5000;  // to look at them in pairs
  if (outlines.size() > kMost) return outlines;
  std::vector<Box> boxes(outlines.size());
  for (size_t i = 0; i < outlines.size(); ++i)
    for (const Vec2 point : outlines[i]) boxes[i].Extend(Vec3{point.x, point.y, 0});
  std::vector<size_t> depths(outlines.size());
  for (size_t i = 0; i < outlines.size(); ++i)
    for (size_t around = 0; around < outlines.size(); ++around)
      depths[i] += around != i && boxes[around].Contains(boxes[i]) && IsWithin(outlines[i][0], outlines[around]);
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

void AddLines(LineFamily family, Style style, Vec2 place, HatchingPattern& pattern) {
  const double length = std::hypot(family.direction.x, family.direction.y);
  if (!(length > 0)) return;
  const Vec2 along = family.direction * (1 / length);
  // Line patterns begin with a dash.
  std::vector<double>& dashes = family.dashes;
  for (size_t i = 0; i < dashes.size() && dashes[0] < 0; ++i) {
    family.start = family.start - along * dashes[0];
    std::ranges::rotate(dashes, dashes.begin() + 1);
  }
  double period = 0;
  for (const double dash : dashes) period += std::abs(dash);
  const double shift = Dot(family.offset, along), distance = std::abs(Cross(along, family.offset));
  if (!(distance > 0)) return;

  constexpr int kMostEntries = 12;
  const auto returns_after = [&](int lines) { return std::abs(std::remainder(lines * shift, period)) < 0.01 * period; };
  int entries = 1;
  if (period > 0)
    while (entries < kMostEntries && !returns_after(entries)) ++entries;
  if (period > 0) {
    LinePatternValues values;
    values.real_length = true;
    for (const double dash : dashes) values.lengths.push_back(static_cast<float>(std::abs(dash)));
    style.pattern = Tables().AddLinePattern(values);
  }
  const uint16_t index = Tables().AddStyle(style);
  const double skipped = std::round(Cross(along, place - family.start) / Cross(along, family.offset));
  for (int i = 0; i < entries; ++i) {
    Vec2 start = family.start + family.offset * (skipped + i);
    if (period > 0) start = start + along * (period * std::round(Dot(place - start, along) / period));
    pattern.lines.push_back({start, along, static_cast<float>(distance * entries), index});
  }
}

std::optional<std::vector<Vec2>> LinesWithin(const Outlines& outlines, const HatchLines& lines,
                                             std::span<const float> dashes, size_t most_points) {
  const double length = std::hypot(lines.direction.x, lines.direction.y), distance = std::abs(lines.offset);
  if (!(length > 0) || !(distance > 0)) return std::vector<Vec2>();
  const Vec2 along = lines.direction * (1 / length), across{-along.y, along.x};
  // How far along, and how many lines to the side: whole numbers for edges that run along a line.
  const auto place_of = [&](Vec2 point) {
    const double side = Dot(point - lines.start, across) / distance, line = std::round(side);
    return Vec2{Dot(point - lines.start, along), std::abs(side - line) < 1e-9 ? line : side};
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
  for (size_t i = 0; i + 1 < crossings.size(); i += 2) {
    const Vec2 start = lines.start + across * (crossings[i].first * distance);
    const bool is_done = ForEachDash(crossings[i].second, crossings[i + 1].second, dashes, [&](double from, double to) {
      points.push_back(start + along * from), points.push_back(start + along * to);
      return points.size() <= most_points;
    });
    if (!is_done) return {};
  }
  return points;
}

std::optional<Lines> DashesOf(std::span<const Vec3> line, std::span<const float> dashes, size_t most) {
  std::vector<double> places{0};
  for (size_t i = 1; i < line.size(); ++i) places.push_back(places.back() + Distance(line[i - 1], line[i]));
  const double length = places.back(), period = std::accumulate(dashes.begin(), dashes.end(), 0.);
  if (dashes.size() < 2 || !(period > 0) || !(length < period * static_cast<double>(most))) return {};
  const double periods = std::floor((length - dashes[0]) / period), rest = length - dashes[0] - periods * period;
  if (periods < 1) return {};
  Lines pieces;
  size_t next = 1;
  const auto at = [&](double place) {
    const double step = places[next] - places[next - 1];
    return step > 0 ? line[next - 1] + (line[next] - line[next - 1]) * ((place - places[next - 1]) / step) : line[next];
  };
  const double last = length - rest;
  ForEachDash(0, last, dashes, [&](double from, double to) {
    from = from > 0 ? from + rest / 2 : 0, to = to < last * (1 - 1e-9) ? to + rest / 2 : length;
    while (next + 1 < line.size() && places[next] < from) ++next;
    std::vector<Vec3>& piece = pieces.emplace_back(1, at(from));
    for (; next + 1 < line.size() && places[next] < to; ++next) piece.push_back(line[next]);
    piece.push_back(at(to));
    return true;
  });
  return pieces;
}

}  // namespace kvn::kernel
