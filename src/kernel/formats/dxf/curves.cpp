#include "kernel/formats/dxf/curves.h"

#include <algorithm>

#include "base/angles.h"

namespace kvn::kernel::dxf {
namespace {

struct Vertex {
  Vec2 point;
  double bulge = 0;  // of the arc to the next one: the tangent of a quarter of its angle, 0 for a straight line
};

Vec3 Lifted(const Placement& plane, Vec2 point) { return plane.origin + plane.x * point.x + plane.y * point.y; }

Ref<Curve> MakeLine(Vec3 from, Vec3 to) {
  auto line = Make<CurveLine>();
  const double length = Distance(from, to);
  const Vec3 x = length > 0 ? (to - from) * (1 / length) : Vec3{1, 0, 0};
  const Vec3 up = std::abs(x.z) < 0.9 ? Vec3{0, 0, 1} : Vec3{1, 0, 0};
  line->set_frame({.placement = {from, x, Normalized(Cross(up, x))}});
  line->Trim({0, length});
  return line;
}

// What runs forward from one angle to another, however many turns lie between them in the file.
Interval Forward(double start, double end) {
  if (IsWholeTurn(start, end)) return {start, start + kTurn};
  const double way = std::fmod(end - start, kTurn);
  return {start, start + (way > 1e-9 ? way : way + kTurn)};
}

// Angles count from the x axis of the plane towards its y axis.
Ref<Curve> MakeArc(const Placement& plane, Vec2 center, double radius, double start, double end) {
  if (!(radius > 0)) return nullptr;
  auto arc = Make<CurveCircle>(radius);
  arc->set_frame({.placement = {Lifted(plane, center), plane.x, plane.y}});
  arc->Trim(Forward(start, end));
  return arc;
}

Placement Mirrored(Placement plane) {
  plane.y = -plane.y;
  return plane;
}

Ref<Curve> MakeBulge(const Placement& plane, Vec2 from, Vec2 to, double bulge) {
  // An arc to the right is one to the left in a mirrored plane.
  if (bulge < 0) return MakeBulge(Mirrored(plane), {from.x, -from.y}, {to.x, -to.y}, -bulge);
  const Vec2 chord = to - from;
  const double length = std::hypot(chord.x, chord.y), way = (1 - bulge * bulge) / (4 * bulge);
  const Vec2 center = (from + to) * 0.5 + Vec2{-chord.y, chord.x} * way;
  const double start = std::atan2(from.y - center.y, from.x - center.x);
  return MakeArc(plane, center, length * (1 + bulge * bulge) / (4 * bulge), start, start + 4 * std::atan(bulge));
}

Ref<Curve> MakeComposite(std::vector<Ref<Curve>> pieces, bool closed) {
  std::erase(pieces, nullptr);
  if (pieces.empty()) return nullptr;
  if (pieces.size() == 1) return pieces.front();
  auto composite = Make<CurveComposite>();
  composite->curves = std::move(pieces);
  composite->closed = closed;
  composite->TrimToDefinition();
  return composite;
}

Ref<Curve> MakePath(const Placement& plane, std::vector<Vertex> vertices, bool closed) {
  if (closed && !vertices.empty()) vertices.push_back({vertices.front().point});
  if (vertices.size() < 2) return nullptr;
  std::vector<Ref<Curve>> pieces;
  std::vector<Vec3> straight;
  const auto finish = [&] {
    if (straight.size() > 1) pieces.push_back(MakePolyline(std::move(straight), false));
    straight.clear();
  };
  for (size_t i = 0; i + 1 < vertices.size(); ++i) {
    const Vec2 from = vertices[i].point, to = vertices[i + 1].point;
    if (from == to) continue;
    if (std::abs(vertices[i].bulge) > 1e-9) {
      finish();
      pieces.push_back(MakeBulge(plane, from, to, vertices[i].bulge));
    } else {
      if (straight.empty()) straight.push_back(Lifted(plane, from));
      straight.push_back(Lifted(plane, to));
    }
  }
  finish();
  return MakeComposite(std::move(pieces), closed);
}

// Turns towards the minor axis, which is to the left of the major one as seen against the normal.
Ref<Curve> MakeEllipse(Vec3 center, Vec3 major, Vec3 normal, double ratio, double start, double end) {
  auto ellipse = Make<CurveEllipse>();
  ellipse->radius1 = Length(major), ellipse->radius2 = ellipse->radius1 * ratio;
  if (!ellipse->IsSound()) return nullptr;
  const Vec3 x = Normalized(major);
  ellipse->set_frame({.placement = {center, x, Normalized(Cross(normal, x))}});
  ellipse->Trim(Forward(start, end));
  return ellipse;
}

// Some programs store a spline in pieces that touch: the point where they do, and its knot, are there once too often.
void JoinPieces(int degree, std::vector<double>& knots, std::vector<Vec3>& points, std::vector<double>& weights) {
  if (degree < 1 || knots.size() != points.size() + degree + 1) return;
  const bool has_weights = weights.size() == points.size();
  size_t kept = 0;
  for (size_t i = 0; i < points.size(); ++i) {
    const bool is_repeated = i > 0 && knots[i] == knots[i + degree] && points[i] == points[i - 1];
    if (is_repeated && (!has_weights || weights[i] == weights[i - 1])) continue;
    knots[kept] = knots[i], points[kept] = points[i];
    if (has_weights) weights[kept] = weights[i];
    ++kept;
  }
  knots.erase(knots.begin() + kept, knots.begin() + points.size());
  points.resize(kept);
  if (has_weights) weights.resize(kept);
}

Ref<Curve> MakeSpline(int degree, std::vector<double> knots, std::vector<Vec3> points, std::vector<double> weights) {
  JoinPieces(degree, knots, points, weights);
  auto spline = Make<CurveNurbs>();
  spline->degree = degree;
  spline->knots = std::move(knots);
  spline->control_points = std::move(points);
  const bool is_rational = std::ranges::any_of(weights, [](double weight) { return weight != 1; });
  if (is_rational && weights.size() == spline->control_points.size()) spline->weights = std::move(weights);
  if (!spline->IsSound()) return nullptr;
  spline->TrimToDefinition();
  return spline;
}

// The smoothest curve of third degree through the points: it takes as long from one to the next as they are apart.
// Where an end has no direction, the curve doesn't bend.
Ref<Curve> Interpolate(std::vector<Vec3> points, Vec3 start, Vec3 end) {
  points.erase(std::unique(points.begin(), points.end()), points.end());
  if (points.size() < 3) return MakePolyline(std::move(points), false);
  const size_t last = points.size() - 1;
  std::vector<double> lengths;
  std::vector<Vec3> ways;  // of unit speed
  for (size_t i = 0; i < last; ++i) {
    lengths.push_back(Distance(points[i], points[i + 1]));
    ways.push_back((points[i + 1] - points[i]) * (1 / lengths[i]));
  }
  // The speeds at the points follow from each other: first forwards, then back.
  std::vector<double> shares{start == Vec3() ? 0.5 : 0};
  std::vector<Vec3> speeds{start == Vec3() ? ways[0] * 1.5 : start};
  for (size_t i = 1; i < last; ++i) {
    const double before = lengths[i - 1], after = lengths[i], divisor = 2 * (before + after) - after * shares[i - 1];
    shares.push_back(before / divisor);
    speeds.push_back((ways[i - 1] * (3 * after) + ways[i] * (3 * before) - speeds[i - 1] * after) * (1 / divisor));
  }
  speeds.push_back(end == Vec3() ? (ways[last - 1] * 3 - speeds[last - 1]) * (1 / (2 - shares[last - 1])) : end);
  for (size_t i = last; i-- > 0;) speeds[i] = speeds[i] - speeds[i + 1] * shares[i];

  std::vector<double> knots(4, 0);
  std::vector<Vec3> poles{points[0]};
  double knot = 0;
  for (size_t i = 0; i < last; ++i) {
    const double third = lengths[i] / 3;
    poles.insert(poles.end(), {points[i] + speeds[i] * third, points[i + 1] - speeds[i + 1] * third, points[i + 1]});
    knots.insert(knots.end(), 3, knot += lengths[i]);
  }
  knots.push_back(knot);
  return MakeSpline(3, std::move(knots), std::move(poles), {});
}

Ref<Curve> SplineOf(const Record& record) {
  if (const auto spline = MakeSpline(record.Integer(71), record.Numbers(40), record.Points(10), record.Numbers(41)))
    return spline;
  return Interpolate(record.Points(11), record.Point(12), record.Point(13));
}

Ref<Curve> LightPolylineOf(const Record& record) {
  std::vector<Vertex> vertices;
  for (const Group& group : record.groups) {
    if (group.code == 10) vertices.push_back({{group.number, 0}});
    else if (group.code == 20 && !vertices.empty()) vertices.back().point.y = group.number;
    else if (group.code == 42 && !vertices.empty()) vertices.back().bulge = group.number;
  }
  Placement plane = AxesOf(record);
  plane.origin = plane.Z() * record.Number(38);
  if (vertices.empty()) return nullptr;
  const Vec3 start = Lifted(plane, vertices.front().point);
  if (Ref<Curve> path = MakePath(plane, std::move(vertices), record.Integer(70) & 1)) return path;
  return MakeLine(start, start);  // a dot
}

Ref<Curve> PolylineOf(const Record& record, std::span<const Record> vertices) {
  constexpr int kClosed = 1, kInSpace = 8, kMeshes = 16 | 64, kFrame = 16;
  const int flags = record.Integer(70);
  if (flags & kMeshes) return nullptr;
  std::vector<Vertex> flat;
  std::vector<Vec3> points;
  for (const Record& vertex : vertices) {
    if (vertex.Integer(70) & kFrame) continue;  // only pulls at a curve
    points.push_back(vertex.Point(10));
    flat.push_back({{points.back().x, points.back().y}, vertex.Number(42)});
  }
  if (flags & kInSpace) return MakePolyline(std::move(points), flags & kClosed);
  Placement plane = AxesOf(record);
  plane.origin = plane.Z() * record.Number(30);
  return MakePath(plane, std::move(flat), flags & kClosed);
}

// --- hatches

// Reads the groups of a hatch one after the other.
class HatchReader {
 public:
  explicit HatchReader(const Record& hatch) : groups_(hatch.groups), plane_(AxesOf(hatch)) {
    plane_.origin = plane_.Z() * hatch.Number(30);
  }

  std::vector<Ref<Curve>> Read() {
    std::vector<Ref<Curve>> boundaries;
    for (int count = Integer(91); count > 0 && !groups_.empty(); --count)
      if (Ref<Curve> boundary = ReadBoundary()) boundaries.push_back(std::move(boundary));
    return boundaries;
  }

 private:
  // The next value with the code; what stands before it is passed.
  double Number(int code) {
    const auto found = std::ranges::find(groups_, code, &Group::code);
    if (found == groups_.end()) return groups_ = {}, 0;
    const double number = found->number;
    groups_ = groups_.subspan(found - groups_.begin() + 1);
    return number;
  }
  int Integer(int code) { return static_cast<int>(std::clamp(Number(code), -1e9, 1e9)); }
  Vec2 Point(int code) {
    const double x = Number(code);
    return {x, Number(code + 10)};
  }
  bool IsNext(int code) const { return !groups_.empty() && groups_.front().code == code; }

  Ref<Curve> ReadBoundary() {
    constexpr int kPolyline = 2, kOpen = 32, kMany = 1000;
    const int flags = Integer(92);
    if (flags & kPolyline) {
      Number(72), Number(73);  // every boundary is closed
      std::vector<Vertex> vertices;
      for (int count = Integer(93); count > 0 && !groups_.empty(); --count) {
        vertices.push_back({Point(10)});
        if (IsNext(42)) vertices.back().bulge = Number(42);
      }
      return MakePath(plane_, std::move(vertices), true);
    }
    std::vector<Ref<Curve>> edges;
    for (int count = Integer(93); count > 0 && !groups_.empty(); --count) edges.push_back(ReadEdge());
    return flags & kOpen && std::ssize(edges) < kMany ? Joined(edges) : MakeComposite(std::move(edges), true);
  }

  // The edges of a border with gaps come in any order and direction. What is next to an end of the line goes on there.
  static Ref<Curve> Joined(const std::vector<Ref<Curve>>& edges) {
    std::vector<std::vector<Vec3>> left;
    for (const Ref<Curve>& edge : edges)
      if (edge) left.push_back(SamplesOf(*edge));
    if (left.empty()) return nullptr;
    std::vector<Vec3> line = std::move(left.front());
    left.erase(left.begin());
    const auto gap = [&](Vec3 end, const std::vector<Vec3>& piece) {
      return std::min(Distance(end, piece.front()), Distance(end, piece.back()));
    };
    while (!left.empty()) {
      const auto next = std::ranges::min_element(left, {}, [&](const std::vector<Vec3>& piece) {
        return std::min(gap(line.front(), piece), gap(line.back(), piece));
      });
      if (gap(line.front(), *next) < gap(line.back(), *next)) std::ranges::reverse(line);
      if (Distance(line.back(), next->back()) < Distance(line.back(), next->front())) std::ranges::reverse(*next);
      line.insert(line.end(), next->begin(), next->end());
      left.erase(next);
    }
    return MakePolyline(std::move(line), true);
  }

  Ref<Curve> ReadEdge() {
    enum { Line = 1, Arc, Ellipse, Spline };
    switch (Integer(72)) {
      case Line: {
        const Vec2 from = Point(10), to = Point(11);
        return from == to ? nullptr : MakeLine(Lifted(plane_, from), Lifted(plane_, to));
      }
      case Arc: {
        const Vec2 center = Point(10);
        const double radius = Number(40), start = Number(50) * kDegree, end = Number(51) * kDegree;
        // Clockwise ones give their angles in a mirrored plane.
        const bool is_left = Integer(73);
        return MakeArc(is_left ? plane_ : Mirrored(plane_), is_left ? center : Vec2{center.x, -center.y}, radius, start,
                       end);
      }
      case Ellipse: {
        const Vec2 center = Point(10), major = Point(11);
        const double ratio = Number(40), start = Number(50) * kDegree, end = Number(51) * kDegree;
        const Vec3 normal = Integer(73) ? plane_.Z() : -plane_.Z();
        return MakeEllipse(Lifted(plane_, center), plane_.x * major.x + plane_.y * major.y, normal, ratio, start, end);
      }
      case Spline:
        return ReadSpline();
      default:
        return nullptr;
    }
  }

  Ref<Curve> ReadSpline() {
    const int degree = Integer(94);
    Number(73), Number(74);
    const int knot_count = Integer(95), point_count = Integer(96);
    std::vector<double> knots, weights;
    std::vector<Vec3> points;
    for (int i = 0; i < knot_count && !groups_.empty(); ++i) knots.push_back(Number(40));
    for (int i = 0; i < point_count && !groups_.empty(); ++i) {
      points.push_back(Lifted(plane_, Point(10)));
      if (IsNext(42)) weights.push_back(Number(42));
    }
    return MakeSpline(degree, std::move(knots), std::move(points), std::move(weights));
  }

  std::span<const Group> groups_;
  Placement plane_;
};

}  // namespace

Placement AxesOf(const Record& record) {
  Vec3 z = Normalized(record.Point(210, {0, 0, 1}));
  if (z == Vec3()) z = {0, 0, 1};
  const bool is_steep = std::abs(z.x) < 1 / 64.0 && std::abs(z.y) < 1 / 64.0;
  const Vec3 x = Normalized(Cross(is_steep ? Vec3{0, 1, 0} : Vec3{0, 0, 1}, z));
  return {{}, x, Cross(z, x)};
}

Ref<Curve> MakePolyline(std::vector<Vec3> points, bool closed) {
  if (closed && !points.empty() && points.front() != points.back()) points.push_back(points.front());
  if (points.size() < 2) return nullptr;
  auto polyline = Make<CurvePolyline>();
  polyline->points = std::move(points);
  polyline->TrimToDefinition();
  return polyline;
}

Ref<Curve> CurveOf(const Record& record, std::span<const Record> vertices) try {
  const std::string_view type = record.type;
  if (type == "LINE") return MakeLine(record.Point(10), record.Point(11));
  if (type == "LWPOLYLINE") return LightPolylineOf(record);
  if (type == "POLYLINE") return PolylineOf(record, vertices);
  if (type == "SPLINE" || type == "HELIX") return SplineOf(record.Behind("AcDbSpline"));
  if (type == "LEADER") return MakePolyline(record.Points(10), false);
  if (type == "ARC" || type == "CIRCLE") {
    const bool is_arc = type == "ARC";
    Placement plane = AxesOf(record);
    const Vec3 center = record.Point(10);
    plane.origin = plane.Z() * center.z;
    return MakeArc(plane, {center.x, center.y}, record.Number(40), is_arc ? record.Number(50) * kDegree : 0,
                   is_arc ? record.Number(51) * kDegree : kTurn);
  }
  if (type == "ELLIPSE")
    return MakeEllipse(record.Point(10), record.Point(11), record.Point(210, {0, 0, 1}), record.Number(40, 1),
                       record.Number(41), record.Number(42, kTurn));
  return nullptr;
} catch (const GeometryError&) {
  return nullptr;
}

std::vector<Ref<Curve>> ParallelLinesOf(const Record& bundle) {
  constexpr int kClosed = 2;
  std::vector<std::vector<Vec3>> lines;  // the points of each
  Vec3 vertex, across;
  size_t line = 0;
  bool is_distance = false;
  for (const Group& group : bundle.groups) {
    switch (group.code) {
      case 11:
        vertex.x = group.number, line = 0;
        break;
      case 21:
        vertex.y = group.number;
        break;
      case 31:
        vertex.z = group.number;
        break;
      case 13:
        across.x = group.number;
        break;
      case 23:
        across.y = group.number;
        break;
      case 33:
        across.z = group.number;
        break;
      case 74:  // a line begins: first its distance, then where it is broken
        is_distance = true;
        break;
      case 41:
        if (!std::exchange(is_distance, false)) break;
        if (line == lines.size()) lines.emplace_back();
        lines[line++].push_back(vertex + across * group.number);
        break;
    }
  }
  std::vector<Ref<Curve>> curves;
  for (std::vector<Vec3>& points : lines)
    if (Ref<Curve> curve = MakePolyline(std::move(points), bundle.Integer(71) & kClosed))
      curves.push_back(std::move(curve));
  return curves;
}

Ref<Curve> EndlessLineOf(const Record& line, const Box& box) {
  const Vec3 start = line.Point(10), direction = Normalized(line.Point(11));
  if (direction.z != 0 || direction == Vec3()) return nullptr;
  const auto along = [&](double x, double y) { return Dot(Vec3{x, y, start.z} - start, direction); };
  std::array<double, 4> corners{};
  if (!box.IsEmpty())
    corners = {along(box.min.x, box.min.y), along(box.min.x, box.max.y), along(box.max.x, box.min.y),
               along(box.max.x, box.max.y)};
  auto [from, to] = std::ranges::minmax(corners);
  if (line.type == "RAY") from = 0;
  if (to - from < 1) to = from + 1;
  return MakeLine(start + direction * from, start + direction * to);
}

std::vector<Ref<Curve>> BoundariesOf(const Record& hatch) try {
  return HatchReader(hatch).Read();
} catch (const GeometryError&) {
  return {};
}

std::vector<Vec3> SamplesOf(const Curve& curve) {
  if (const auto* polyline = As<CurvePolyline>(&curve)) return polyline->points;
  const int pieces = Is<CurveLine>(&curve) ? 1 : 8;
  const std::vector<double> breaks = curve.Breaks();
  std::vector<Vec3> points{curve.Point(breaks.front())};
  for (size_t i = 1; i < breaks.size(); ++i)
    for (int piece = 1; piece <= pieces; ++piece)
      points.push_back(curve.Point(breaks[i - 1] + (breaks[i] - breaks[i - 1]) * piece / pieces));
  return points;
}

}  // namespace kvn::kernel::dxf
