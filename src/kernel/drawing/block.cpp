#include "kernel/drawing/block.h"

#include "kernel/drawing/drawing.h"
#include "kernel/geometry/surface.h"
#include "kernel/markup/view.h"
#include "kernel/tessellation/markup_stream.h"
#include "kernel/tessellation/mesher.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

// Nothing for a curve that can't be followed.
std::vector<Vec3> PointsOf(const Curve& curve, Interval interval, const MeshParameters& parameters) {
  std::vector<Vec3> points;
  try {
    if (Is<CurveLine>(&curve)) return {curve.Point(interval.min), curve.Point(interval.max)};  // most are
    if (const auto line = PolylineOf(curve, interval, parameters))
      for (uint32_t i = 0; i < line->PointCount(); ++i) points.push_back(line->Point(3 * i));
  } catch (const GeometryError&) {
  }
  return points;
}

// The ends of a piece in the order in which it is passed.
std::array<Vec3, 2> EndsOf(const Curve& curve, bool forward = true) {
  std::array ends{curve.Point(curve.interval().min), curve.Point(curve.interval().max)};
  if (!forward) std::swap(ends[0], ends[1]);
  return ends;
}

}  // namespace

DrawingCurve::DrawingCurve() = default;
DrawingCurve::DrawingCurve(Ref<Curve> c) : curve(std::move(c)), interval(curve->interval()) {}
DrawingCurve::~DrawingCurve() = default;

void DrawingCurve::Draw(MarkupWriter& writer, const MeshParameters& parameters) const {
  writer.AddShape(Drawing::Polyline, PointsOf(*curve, interval, parameters));
}

void FilledArea::Draw(MarkupWriter& writer, const MeshParameters& parameters) const {
  std::vector<std::vector<Vec3>> loops;
  for (const auto& boundary : boundaries) loops.push_back(PointsOf(*boundary, boundary->interval(), parameters));
  writer.AddFilling(pattern, static_cast<uint32_t>(mode), flag, loops);
}

void DrawingPicture::Draw(MarkupWriter& writer, const MeshParameters&) const {
  writer.BeginMatrix(Matrix4x4(Placement{{corner.x, corner.y, 0}}, {size.x, size.y, 1}));
  writer.AddPicture(picture);
  writer.EndMatrix();
}

void DrawingVertices::Draw(MarkupWriter& writer, const MeshParameters&) const {
  std::vector<Vec3> in_space;
  for (const Vec2& point : points) in_space.push_back({point.x, point.y, 0});
  writer.AddShape(Drawing::Points, in_space);
}

DrawingBlock::DrawingBlock() { DeferTessellation(); }
DrawingBlock::DrawingBlock(const DrawingBlock&) = default;
DrawingBlock::~DrawingBlock() = default;

Ref<Tessellation> DrawingBlock::MakeTessellation(const MeshParameters& parameters) const {
  auto drawing = Make<TessellationMarkup>();
  MarkupWriter writer(*drawing);
  for (const auto& entity : entities) entity->Draw(writer, parameters);
  return drawing;
}

OperatorBlock::OperatorBlock() = default;
OperatorBlock::OperatorBlock(const OperatorBlock&) = default;
OperatorBlock::~OperatorBlock() = default;

bool Reaches(const Curve& curve, Interval interval) {
  if (interval.IsEmpty() || !std::isfinite(interval.min) || !std::isfinite(interval.max)) return false;
  const Interval range = curve.DefinedRange();
  const double slack = (std::abs(range.min) + std::abs(range.max) + 1) * 1e-9;
  return range == Curve::kUnlimited || (interval.min >= range.min - slack && interval.max <= range.max + slack);
}

bool IsClosed(const Curve& curve) try {
  if (curve.IsPeriodic()) return true;
  std::vector<std::array<Vec3, 2>> pieces;
  if (const auto* composite = As<CurveComposite>(&curve)) {
    for (size_t i = 0; i < composite->curves.size(); ++i)
      pieces.push_back(EndsOf(*composite->curves[i], composite->IsForward(i)));
  } else {
    pieces.push_back(EndsOf(curve));
  }
  Box box;
  for (const double t : curve.Breaks()) box.Extend(curve.Point(t));
  const Interval all = curve.interval();
  box.Extend(curve.Point((all.min + all.max) / 2));
  const double tolerance = box.Diagonal() * 1e-6;
  for (size_t i = 0; i < pieces.size(); ++i)
    if (Distance(pieces[i][1], pieces[(i + 1) % pieces.size()][0]) > tolerance) return false;
  return tolerance > 0;
} catch (const GeometryError&) {
  return false;
}

Ref<Curve> Flattened(const Curve& curve) {
  Ref<Curve> flat = curve.Clone();
  flat->is_2d = true;
  if (auto* polyline = As<CurvePolyline>(flat.get()))
    for (Vec3& point : polyline->points) point.z = 0;
  if (auto* spline = As<CurveNurbs>(flat.get()))
    for (Vec3& point : spline->control_points) point.z = 0;
  if (auto* composite = As<CurveComposite>(flat.get()))
    for (Ref<Curve>& piece : composite->curves) piece = Flattened(*piece);
  if (Frame frame = flat->frame(); frame.placement.origin.z != 0) {
    frame.placement.origin.z = 0;
    flat->set_frame(frame);
  }
  return flat;
}

}  // namespace kvn::kernel
