#include "kernel/formats/jt/drawn_lines.h"

#include <map>

#include "kernel/graphics/tables.h"

namespace kvn::kernel::jt {

DrawnLines::DrawnLines(const std::vector<DrawnItem>& items) {
  for (const DrawnItem& item : items) Add(item);
}

void DrawnLines::Add(const DrawnItem& item) {
  switch (item.kind) {
    case Drawing::Polyline:
      if (item.points.size() > 1) lines.push_back({item.points});
      return;
    case Drawing::Polygon:
      if (item.points.size() < 3) return;
      lines.push_back({item.points, true});
      lines.back().points.push_back(item.points[0]);
      return;
    case Drawing::Triangles:
      return AddOutlines(item.points, 3);
    case Drawing::Quads:
      return AddOutlines(item.points, 4);
    case Drawing::Color:
      if (const Color* const known = item.codes.empty() ? nullptr : Tables().ColorAt(item.codes[0]); known && !color)
        color = *known;
      return;
    case Drawing::Text: {
      if (item.numbers.size() < 2 || item.text.empty()) return;
      const Matrix4x4& place = item.placement;
      texts.push_back({item.text, place.TransformPoint({}), place.TransformPoint({item.numbers[0], 0, 0}),
                       place.TransformPoint({0, item.numbers[1], 0})});
      return;
    }
    default:
      return;
  }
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
      std::vector<Point>& back = next[to];
      if (const auto known = std::ranges::find(back, from); known != back.end()) back.erase(known);
      else next[from].push_back(to);
    }
  for (auto& [start, ends] : next)
    while (!ends.empty()) {
      std::vector<Vec3>& line = lines.emplace_back(DrawnLine{{}, true}).points;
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
