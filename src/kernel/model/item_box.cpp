#include "kernel/model/item_box.h"

#include <algorithm>

#include "kernel/model/items.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {
namespace {

void Extend(Box& box, const BrepData& body, const Matrix4x4& placement) {
  const std::optional<Box> own = body.BoundingBox();
  if (!own || box.Contains(placement.TransformBox(*own))) return;
  if (const auto placed = body.BoundingBox(placement)) box.Extend(*placed);
}

void Extend(Box& box, const PointTessellation& mesh, const Matrix4x4& placement) {
  if (box.Contains(placement.TransformBox(mesh.BoundingBox()))) return;
  for (uint32_t i = 0; i < mesh.PointCount(); ++i) box.Extend(placement.TransformPoint(mesh.Point(3 * i)));
}

// Free curves have no box of their own. One that was loaded without a mesh gets a mesh for the moment.
Ref<Tessellation> MeshToMeasure(RepresentationItem& item) {
  if (Tessellation* const kept = item.tessellation()) return Ref<Tessellation>(kept);
  if (!Is<CurveItem>(&item)) return nullptr;
  const Ref<RepresentationItem> copy(item.Clone());
  return Ref<Tessellation>(copy->Tessellate(MeshParameters::OfLevel(2)) ? copy->tessellation() : nullptr);
}

class MarkupBox {
 public:
  MarkupBox(Box& box, const TessellationMarkup& markup, const Matrix4x4& placement)
      : box_(box), markup_(markup), placements_{placement} {}

  void Run() {
    ForEachDrawing(markup_.codes, [&](const DrawingEntry& entry) { Add(entry.kind, CoordinatesOf(markup_, entry)); });
  }

 private:
  void Add(Drawing kind, std::span<const double> numbers) {
    if (kind == Drawing::Matrix) {
      if (numbers.size() < 16) return Close();
      Matrix4x4 matrix;
      std::copy_n(numbers.begin(), 16, matrix.m.begin());
      Open(matrix);
    } else if (kind == Drawing::FaceView) {
      if (numbers.size() < 3) return Close();
      Open(Matrix4x4(Placement{{numbers[0], numbers[1], numbers[2]}}));
    } else if (kind == Drawing::Text && numbers.size() >= 2) {
      for (const double x : {0., numbers[0]})
        for (const double y : {0., numbers[1]}) Add({x, y, 0});
    } else if (kind == Drawing::Cylinder && numbers.size() >= 3) {
      const double radius = std::max(numbers[0], numbers[1]);
      for (const double x : {-radius, radius})
        for (const double y : {-radius, radius})
          for (const double z : {0., numbers[2]}) Add({x, y, z});
    } else if (HasPoints(kind)) {
      for (size_t i = 0; i + 2 < numbers.size(); i += 3) Add({numbers[i], numbers[i + 1], numbers[i + 2]});
    }
  }
  void Add(Vec3 point) { box_.Extend(placements_.back().TransformPoint(point)); }
  void Open(const Matrix4x4& matrix) { placements_.push_back(matrix * placements_.back()); }
  void Close() {
    if (placements_.size() > 1) placements_.pop_back();
  }

  Box& box_;
  const TessellationMarkup& markup_;
  std::vector<Matrix4x4> placements_;
};

}  // namespace

void Extend(Box& box, RepresentationItem& item, const Matrix4x4& placement) {
  if (Is<PlaneItem>(&item)) return;
  if (const auto* points = As<PointSet>(&item)) {
    for (Vec3 point : points->points) box.Extend(placement.TransformPoint(point));
  } else if (const auto* model = As<BrepModel>(&item); model && model->brep) {
    Extend(box, *model->brep, placement);
  } else if (const Ref<Tessellation> tessellation = MeshToMeasure(item)) {
    if (const auto* mesh = As<Tessellation3D>(tessellation.get())) Extend(box, *mesh, placement);
    else if (const auto* wire = As<TessellationWire>(tessellation.get())) Extend(box, *wire, placement);
    else if (const auto* drawing = As<TessellationMarkup>(tessellation.get())) Extend(box, *drawing, placement);
  }
}

void Extend(Box& box, const TessellationMarkup& markup, const Matrix4x4& placement) {
  MarkupBox(box, markup, placement).Run();
}

}  // namespace kvn::kernel
