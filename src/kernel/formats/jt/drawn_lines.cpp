/*
 * Turns drawn items into coloured lines and texts. The constructor passes the items to Add in
 * their order, which matters because a colour holds for what comes after it. Triangles and quads
 * go through AddOutlines, which leaves only the outline of connected ones.
 */
#include "kernel/formats/jt/drawn_lines.h"

#include <map>

#include "kernel/graphics/tables.h"

namespace kvn::kernel::jt {

DrawnLines::DrawnLines(const std::vector<DrawnItem>& items) {
  for (const DrawnItem& item : items) Add(item);
}

void DrawnLines::Add(const DrawnItem& item) {
  // Lines from here on belong to this item and get the current colour at the end.
  const size_t line_count = lines.size();
  switch (item.kind) {
    case Drawing::Polyline:
      if (item.points.size() > 1) lines.push_back({item.points});
      break;
    case Drawing::Polygon:
    case Drawing::FillPattern:
      if (item.points.size() < 3) break;
      lines.push_back({item.points, true});
      // Repeats the first point to close the line.
      lines.back().points.push_back(item.points[0]);
      break;
    case Drawing::Triangles:
      AddOutlines(item.points, 3);
      break;
    case Drawing::Quads:
      AddOutlines(item.points, 4);
      break;
    case Drawing::Color:
      // An unknown or absent code leaves the colour as it was.
      if (const Color* const known = item.codes.empty() ? nullptr : Tables().ColorAt(item.codes[0])) color_ = *known;
      break;
    case Drawing::Text: {
      if (item.numbers.size() < 2 || item.text.empty()) break;
      const Matrix4x4& place = item.placement;
      // The two numbers are the width and height of the box, measured before the placement is
      // applied.
      texts.push_back({item.text, place.TransformPoint({}), place.TransformPoint({item.numbers[0], 0, 0}),
                       place.TransformPoint({0, item.numbers[1], 0}), color_});
      break;
    }
    case Drawing::Points:
    case Drawing::Symbol:
    case Drawing::Cylinder:
    case Drawing::Picture:
      ++left_out;
      break;
    default:
      break;  // how lines look, and fonts
  }
  for (size_t i = line_count; i < lines.size(); ++i) lines[i].color = color_;
}

// The edges that only one triangle has.
void DrawnLines::AddOutlines(std::span<const Vec3> points, size_t corners) {
  using Point = std::array<double, 3>;
  const auto key = [](Vec3 v) { return Point{v.x, v.y, v.z}; };
  std::map<Point, std::vector<Point>> next;
  for (size_t i = 0; i + corners <= points.size(); i += corners)
    for (size_t j = 0; j < corners; ++j) {
      const Point from = key(points[i + j]), to = key(points[i + (j + 1) % corners]);
      if (from == to) continue;
      // Neighbours that run the same way around pass their common edge in opposite directions, and
      // so cancel it. Of A B C and A C D, C to A meets A to C, and A B C D is left. Corners must
      // be exactly equal for this.
      std::vector<Point>& back = next[to];
      if (const auto known = std::ranges::find(back, from); known != back.end()) back.erase(known);
      else next[from].push_back(to);
    }
  for (auto& [start, ends] : next)
    while (!ends.empty()) {
      std::vector<Vec3>& line = lines.emplace_back(DrawnLine{{}, true}).points;
      // As many edges lead to a point as away from it, so the walk can only end where it began,
      // and the start is repeated as the last point.
      for (Point at = start;;) {
        line.push_back({at[0], at[1], at[2]});
        std::vector<Point>& onwards = next[at];
        if (onwards.empty()) break;
        const Point to = onwards.back();
        onwards.pop_back();
        at = to;
      }
    }
}

}  // namespace kvn::kernel::jt
