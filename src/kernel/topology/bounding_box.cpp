#include <BRepBndLib.hxx>
#include <Bnd_Box.hxx>
#include <algorithm>

#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/body_shape.h"

namespace kvn::kernel {
namespace {

bool IsUnlimited(const Face& face) {
  if (!face.loops().empty()) return false;
  const Domain& domain = face.domain().IsEmpty() ? face.surface()->domain() : face.domain();
  const auto is_unlimited = [](Interval range) {
    return range.min <= Curve::kUnlimited.min || range.max >= Curve::kUnlimited.max;
  };
  return is_unlimited(domain.u) || is_unlimited(domain.v);
}

std::optional<Box> BoxOf(const TopoDS_Shape& shape) {
  Bnd_Box box;
  BRepBndLib::AddOptimal(shape, box, false, false);
  if (box.IsVoid() || box.IsOpen()) return {};
  const gp_Pnt min = box.CornerMin(), max = box.CornerMax();
  return Box{{min.X(), min.Y(), min.Z()}, {max.X(), max.Y(), max.Z()}};
}

}  // namespace

std::optional<Box> BrepData::BoundingBox() const {
  if (given_box_) return given_box_;
  if (box_ && !BodyShape::HasChanged(*this, box_made_)) return box_;
  // Not from the faces: asking for them would make the graph.
  if (HasGraph() && std::ranges::any_of(Faces(), [](const Face* face) { return IsUnlimited(*face); })) return {};
  box_ = BoxOf(ShapeOf(*this));
  box_made_ = BodyShape::last_change;
  return box_;
}

}  // namespace kvn::kernel
