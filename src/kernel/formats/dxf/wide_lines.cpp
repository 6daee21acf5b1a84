#include "kernel/formats/dxf/wide_lines.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/formats/dxf/curves.h"
#include "kernel/formats/dxf/faces.h"

namespace kvn::kernel::dxf {
namespace {

struct Vertex {
  Vec2 point;
  double bulge = 0, from = 0, to = 0;  // of the piece that begins there: its arc, and its width at either end
};

std::vector<Vertex> VerticesOf(const Record& polyline, std::span<const Record> vertices) {
  std::vector<Vertex> result;
  if (polyline.type == "LWPOLYLINE") {
    const double width = polyline.Number(43);
    for (const Group& group : polyline.groups) {
      if (group.code == 10) result.push_back({{group.number, 0}, 0, width, width});
      if (result.empty()) continue;
      if (group.code == 20) result.back().point.y = group.number;
      if (group.code == 40) result.back().from = group.number;
      if (group.code == 41) result.back().to = group.number;
      if (group.code == 42) result.back().bulge = group.number;
    }
    return result;
  }
  constexpr int kOthers = 8 | 16 | 64, kFrame = 16;
  if (polyline.type != "POLYLINE" || polyline.Integer(70) & kOthers) return result;
  for (const Record& vertex : vertices)
    if (const Vec3 point = vertex.Point(10); !(vertex.Integer(70) & kFrame))
      result.push_back({{point.x, point.y},
                        vertex.Number(42),
                        vertex.Number(40, polyline.Number(40)),
                        vertex.Number(41, polyline.Number(41))});
  return result;
}

Vec2 Turned(Vec2 way, double angle) {
  const double cos = std::cos(angle), sin = std::sin(angle);
  return {way.x * cos - way.y * sin, way.x * sin + way.y * cos};
}

// From one vertex to the next.
struct Piece {
  Vec2 start, end, to_left;  // that of the straight way
  double angle = 0, from = 0, to = 0;

  Vec2 LeftAt(double share) const { return Turned(to_left, (share - 0.5) * angle); }
  Vec2 At(double share) const {
    if (angle == 0) return start + (end - start) * share;
    const Vec2 way{to_left.y, -to_left.x}, chord = end - start;
    const double radius = std::hypot(chord.x, chord.y) / 2 / std::sin(angle / 2);
    return (start + end) * 0.5 + way * (radius * std::sin((share - 0.5) * angle)) +
           to_left * (radius * (std::cos(angle / 2) - std::cos((share - 0.5) * angle)));
  }
};

// Where pieces of one width meet, both end on the line between them.
Vec2 LeftBetween(const Piece& before, const Piece& after, Vec2 own) {
  constexpr double kSharp = 0.5;
  const Vec2 sum = before.LeftAt(1) + after.LeftAt(0);
  const double square = sum.x * sum.x + sum.y * sum.y;
  const bool is_joined = before.end == after.start && before.to == after.from && square > kSharp;
  return is_joined ? sum * (2 / square) : own;
}

std::vector<Vec3> FinelySampled(const Curve& curve) {
  constexpr int kSteps = 32;
  if (Is<CurvePolyline>(&curve) || Is<CurveLine>(&curve)) return SamplesOf(curve);
  const std::vector<double> breaks = curve.Breaks();
  std::vector<Vec3> points{curve.Point(breaks.front())};
  for (size_t i = 1; i < breaks.size(); ++i)
    for (int k = 1; k <= kSteps; ++k) {
      const Vec3 next = curve.Point(breaks[i - 1] + (breaks[i] - breaks[i - 1]) * k / kSteps);
      const size_t count = points.size();
      const bool is_straight =
          k > 1 && Length(Cross(points[count - 1] - points[count - 2], next - points[count - 1])) <
                       1e-9 * Distance(points[count - 2], next) * Distance(points[count - 2], next);
      if (is_straight) points.back() = next;
      else points.push_back(next);
    }
  return points;
}

}  // namespace

std::vector<std::vector<Vec3>> AreasAlong(const Record& polyline, std::span<const Record> vertices) {
  std::vector<Vertex> corners = VerticesOf(polyline, vertices);
  if (std::ranges::none_of(corners, [](const Vertex& v) { return v.from > 0 || v.to > 0; })) return {};
  const bool is_closed = polyline.Integer(70) & 1;
  if (is_closed) corners.push_back(corners.front());
  std::vector<Piece> pieces;
  for (size_t i = 1; i < corners.size(); ++i) {
    const Vertex &a = corners[i - 1], &b = corners[i];
    const Vec2 way = b.point - a.point;
    if (const double length = std::hypot(way.x, way.y); length > 0)
      pieces.push_back({a.point, b.point, Vec2{-way.y, way.x} * (1 / length), 4 * std::atan(a.bulge), a.from, a.to});
  }
  Placement plane = AxesOf(polyline);
  plane.origin = plane.Z() * polyline.Number(polyline.type == "POLYLINE" ? 30 : 38);
  std::vector<std::vector<Vec3>> areas;
  for (size_t i = 0; i < pieces.size(); ++i) {
    const Piece& piece = pieces[i];
    if (!(piece.from > 0 || piece.to > 0)) continue;
    const size_t last = pieces.size() - 1;
    const int steps = 1 + static_cast<int>(std::abs(piece.angle) / (std::numbers::pi / 16));
    std::vector<Vec3> left, right;
    for (int k = 0; k <= steps; ++k) {
      const double share = static_cast<double>(k) / steps;
      Vec2 aside = piece.LeftAt(share);
      if (k == 0 && (i > 0 || is_closed)) aside = LeftBetween(pieces[i > 0 ? i - 1 : last], piece, aside);
      if (k == steps && (i < last || is_closed)) aside = LeftBetween(piece, pieces[i < last ? i + 1 : 0], aside);
      aside = aside * ((piece.from + (piece.to - piece.from) * share) / 2);
      const auto add = [&](std::vector<Vec3>& side, Vec2 point) {
        const Vec3 corner = plane.origin + plane.x * point.x + plane.y * point.y;
        if (side.empty() || side.back() != corner) side.push_back(corner);
      };
      add(left, piece.At(share) + aside), add(right, piece.At(share) - aside);
    }
    left.insert(left.end(), right.rbegin(), right.rend());
    areas.push_back(std::move(left));
  }
  return areas;
}

double HeightOf(const Record& record) {
  static constexpr std::string_view kPulled[] = {"ARC", "CIRCLE", "LINE", "LWPOLYLINE", "POLYLINE", "SOLID", "TRACE"};
  return std::ranges::find(kPulled, record.type) == std::end(kPulled) ? 0 : record.Number(39);
}

void AddWalls(const Record& record, std::span<const Record> vertices, SceneMesh& mesh) {
  const Vec3 up = AxesOf(record).Z() * HeightOf(record);
  const auto moved = [&](std::vector<Vec3> points) {
    for (Vec3& point : points) point = point + up;
    return points;
  };
  const auto add = [&](const std::vector<Vec3>& line) {
    for (size_t i = 1; i < line.size(); ++i) AddPolygon({line[i - 1], line[i], line[i] + up, line[i - 1] + up}, mesh);
  };
  std::vector<std::vector<Vec3>> areas = AreasAlong(record, vertices);
  if (record.type == "SOLID" || record.type == "TRACE") areas.push_back(CornersOf(record));
  for (std::vector<Vec3>& area : areas) {
    if (area.size() < 3) continue;
    AddPolygon(moved(area), mesh);
    area.push_back(area.front());
    add(area);
  }
  if (!areas.empty()) return;
  const Ref<Curve> curve = CurveOf(record, vertices);
  if (!curve) return;
  const std::vector<Vec3> line = FinelySampled(*curve);
  add(line);
  if (record.type == "CIRCLE") AddPolygon(line, mesh), AddPolygon(moved(line), mesh);
}

}  // namespace kvn::kernel::dxf
