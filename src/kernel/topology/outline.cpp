#include "kernel/topology/outline.h"

#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel {
namespace {

constexpr int kSamples = 16;  // on a curved edge

Domain DomainOf(const Box& box) { return {{box.min.x, box.max.x}, {box.min.y, box.max.y}}; }

}  // namespace

Vec2 OnPlane(const Surface& plane, Vec3 point) {
  const Frame frame = plane.frame();
  const Vec3 arm = point - frame.placement.origin;
  return plane.parameterization().Inverse()(
      Vec2{Dot(arm, frame.placement.x) / frame.scale.x, Dot(arm, frame.placement.y) / frame.scale.y});
}

Outline::Outline(const Face& face) : surface_(*face.surface()), is_plane_(Is<SurfacePlane>(face.surface())) {}

double Outline::AreaOf(const Loop& loop) try {
  Trace(loop);
  double area = 0;
  for (size_t i = 0; i < corners_.size(); ++i) {
    const Vec2 a = corners_[i], b = corners_[(i + 1) % corners_.size()];
    area += a.x * b.y - a.y * b.x;
  }
  return loop.sense() == Sense::Reversed ? -area : area;
} catch (const GeometryError&) {
  return 0;
}

Domain Outline::RangeOf(const Loop& loop) try {
  Trace(loop);
  Box box;
  for (Vec2 corner : corners_) box.Extend(Vec3{corner.x, corner.y, 0});
  const Vec3 margin = (box.max - box.min) * 0.02;  // what a circle bulges out between the samples
  bool bulges = false;
  for (const auto& coedge : loop.coedges()) {
    const Source source = SourceOf(*coedge);
    bulges = bulges || !Is<CurveLine>(source.curve);
    if (const auto* nurbs = As<CurveNurbs>(source.curve)) {
      for (Vec3 point : nurbs->control_points) {
        const Vec2 uv = ToUv(point, source.in_space);
        box.Extend(Vec3{uv.x, uv.y, 0});
      }
    }
  }
  if (bulges) box.Extend(box.min - margin), box.Extend(box.max + margin);
  return DomainOf(box);
} catch (const GeometryError&) {
  return {kUntrimmed, kUntrimmed};
}

void Outline::Trace(const Loop& loop) {
  corners_.clear();
  for (const auto& coedge : loop.coedges()) {
    const Source source = SourceOf(*coedge);
    if (!source.curve) continue;
    const int samples = Is<CurveLine>(source.curve) ? 1 : kSamples;
    for (int i = 0; i < samples; ++i) {
      const double way = source.range.Length() * i / samples;
      const double t = source.backwards ? source.range.max - way : source.range.min + way;
      corners_.push_back(ToUv(source.curve->Point(t), source.in_space));
    }
  }
}

Outline::Source Outline::SourceOf(const CoEdge& coedge) const {
  const Edge& edge = *coedge.edge();
  if (is_plane_ && edge.curve()) {
    const Interval range = edge.interval().IsEmpty() ? edge.curve()->interval() : edge.interval();
    return {edge.curve(), range, true, coedge.sense() == Sense::Reversed};
  }
  const Curve* const curve = coedge.uv_curve();
  return {curve, curve ? curve->interval() : kUntrimmed, false, coedge.uv_sense() == Sense::Reversed};
}

Vec2 Outline::ToUv(Vec3 point, bool in_space) const {
  return in_space ? OnPlane(surface_, point) : Vec2{point.x, point.y};
}

uint32_t Face::FindOuterLoop() const {
  if (loops_.size() < 2) return loops_.empty() ? kNoLoop : 0;
  Outline outline(*this);
  std::vector<double> areas;
  for (const auto& loop : loops_) areas.push_back(outline.AreaOf(*loop));
  // Holes run clockwise. Where nothing runs the right way round, size decides.
  auto outer = std::max_element(areas.begin(), areas.end());
  if (*outer <= 0) outer = std::min_element(areas.begin(), areas.end());
  return static_cast<uint32_t>(outer - areas.begin());
}

}  // namespace kvn::kernel
