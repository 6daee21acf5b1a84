#include "kernel/engines/view_curve.h"

#include <numbers>

namespace kvn::kernel {
namespace {

Vec3 InPlane(Vec2 p) { return {p.x, p.y, 0}; }
Vec3 InPlane(Vec3 p) { return {p.x, p.y, 0}; }

// Its axes at right angles, the longer one first. Null where it is seen from its edge.
Ref<Curve> WholeEllipse(const ViewEllipse& e, double tolerance) {
  const Vec3 a = InPlane(e.a), b = InPlane(e.b);
  const double turn = std::atan2(2 * Dot(a, b), Dot(a, a) - Dot(b, b)) / 2, c = std::cos(turn), s = std::sin(turn);
  const Vec3 major = a * c + b * s, minor = b * c - a * s;
  const double r1 = Length(major), r2 = Length(minor);
  if (!(r2 > 10 * tolerance && r2 > 0.02 * r1)) return nullptr;
  Ref<Curve> curve;
  if (r1 - r2 < 1e-9 * r1) {
    curve = Make<CurveCircle>(r1);
  } else {
    auto ellipse = Make<CurveEllipse>();
    ellipse->radius1 = r1, ellipse->radius2 = r2;
    curve = ellipse;
  }
  // Exactly at right angles, whichever way round it runs.
  const Vec3 x = major * (1 / r1), y = Cross(Vec3{0, 0, Cross(x, minor).z < 0 ? -1. : 1.}, x);
  curve->set_frame({{InPlane(e.center), x, y}});
  return curve;
}

Ref<Curve> Arc(const std::vector<Vec3>& points, const ViewEllipse& e, double tolerance) {
  Ref<Curve> curve = WholeEllipse(e, tolerance);
  if (!curve) return nullptr;
  const auto* const ellipse = As<CurveEllipse>(curve.get());
  const double r1 = ellipse ? ellipse->radius1 : As<CurveCircle>(curve.get())->radius;
  const double r2 = ellipse ? ellipse->radius2 : r1;
  const Placement placement = curve->frame().placement;
  const auto angle_at = [&](Vec3 p) {
    const Vec3 d = InPlane(p) - placement.origin;
    return std::atan2(Dot(d, placement.y) / r2, Dot(d, placement.x) / r1);
  };
  double angle = angle_at(points[0]), turned = 0;
  const double start = angle;
  for (size_t i = 1; i < points.size(); ++i) {
    const double next = angle_at(points[i]);
    turned += std::remainder(next - angle, 2 * std::numbers::pi), angle = next;
  }
  if (std::abs(turned) < 1e-9) return nullptr;
  turned = std::clamp(turned, -2 * std::numbers::pi, 2 * std::numbers::pi);
  if (turned > 0) curve->Trim({start, start + turned});
  else curve->SetParameterization({-1, 0}, {-start, -start - turned});
  for (size_t i = 0; i < points.size(); i += std::max<size_t>(1, points.size() / 8)) {
    const double t = turned > 0 ? angle_at(points[i]) : -angle_at(points[i]);
    if (Distance(curve->Point(t), InPlane(points[i])) > 0.1 * r2) return nullptr;  // the line left it
  }
  return curve;
}

// Leaves out points next to which the line goes straight on.
std::vector<Vec3> Simplified(const std::vector<Vec3>& points, double tolerance) {
  std::vector<Vec3> kept{InPlane(points[0])};
  for (size_t i = 1; i + 1 < points.size(); ++i) {
    const Vec3 p = InPlane(points[i]), way = InPlane(points[i + 1]) - kept.back();
    const double length = Length(way), along = Dot(p - kept.back(), way);
    const double off = length > 0 ? std::abs(Cross(p - kept.back(), way).z) / length : Distance(p, kept.back());
    if (off > tolerance || along < 0 || along > length * length) kept.push_back(p);
  }
  kept.push_back(InPlane(points.back()));
  return kept;
}

}  // namespace

Ref<Curve> CurveThrough(const std::vector<Vec3>& points, const std::optional<ViewEllipse>& ellipse, double tolerance) {
  if (ellipse)
    if (Ref<Curve> arc = Arc(points, *ellipse, tolerance)) return arc;
  std::vector<Vec3> kept = Simplified(points, tolerance);
  const double length = Distance(kept[0], kept[1]);
  if (kept.size() > 2 || length == 0) {
    auto polyline = Make<CurvePolyline>();
    polyline->points = std::move(kept);
    polyline->TrimToDefinition();
    return polyline;
  }
  const Vec3 x = (kept[1] - kept[0]) * (1 / length);
  auto line = Make<CurveLine>();
  line->set_frame({{kept[0], x, {-x.y, x.x, 0}}});
  line->Trim({0, length});
  return line;
}

}  // namespace kvn::kernel
