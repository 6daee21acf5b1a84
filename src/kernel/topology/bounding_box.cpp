/*
 * Measures bodies through their shapes. The exact way starts from the vertices and adds a face's
 * optimal box only when its quick box sticks out of what has been gathered; the rough way takes
 * the quick box of the whole shape. Both first turn away bodies whose graph has an unlimited face.
 * Only the exact result is kept with the body, together with the number of the last change, and is
 * used until the body changes.
 */
#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>

#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/body_shape.h"

namespace kvn::kernel {
namespace {

bool IsUnlimited(const Face& face) {
  // Loops bound the face, whatever the domain says.
  if (!face.loops().empty()) return false;
  const Domain& domain = face.domain().IsEmpty() ? face.surface()->domain() : face.domain();
  const auto is_unlimited = [](Interval range) {
    return range.min <= Curve::kUnlimited.min || range.max >= Curve::kUnlimited.max;
  };
  return is_unlimited(domain.u) || is_unlimited(domain.v);
}

std::optional<Box> ToBox(const Bnd_Box& box) {
  if (box.IsVoid() || box.IsOpen()) return {};
  const gp_Pnt min = box.CornerMin(), max = box.CornerMax();
  return Box{{min.X(), min.Y(), min.Z()}, {max.X(), max.Y(), max.Z()}};
}

// Two corners are enough, as both boxes lie along the axes. The inner one must not be void.
bool IsInside(const Bnd_Box& inner, const Bnd_Box& outer) {
  return !inner.IsOpen() && !outer.IsOut(inner.CornerMin()) && !outer.IsOut(inner.CornerMax());
}

// Exact boxes of curved faces take long, so only those are asked for one that might reach out.
Bnd_Box ExactBoxOf(const TopoDS_Shape& shape) {
  Bnd_Box box;
  for (TopExp_Explorer vertex(shape, TopAbs_VERTEX); vertex.More(); vertex.Next())
    box.Add(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())));
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) {
    // The slack is added to a copy of the box as it is now, so faces measured earlier can spare
    // later ones the exact way.
    Bnd_Box rough, slackened = box;
    BRepBndLib::Add(face.Current(), rough, false);
    slackened.Enlarge(2 * BRep_Tool::Tolerance(TopoDS::Face(face.Current())));
    if (!box.IsVoid() && IsInside(rough, slackened)) continue;
    Bnd_Box exact;
    // Neither the mesh nor the tolerances go into this box, so it doesn't grow beyond the geometry
    // by them.
    BRepBndLib::AddOptimal(face.Current(), exact, false, false);
    box.Add(exact);
  }
  return box;
}

// Without making the graph; a shape has open boxes for such faces.
bool IsUnlimited(const BrepData& body) {
  return body.HasGraph() && std::ranges::any_of(body.Faces(), [](const Face* face) { return IsUnlimited(*face); });
}

}  // namespace

std::optional<Box> BrepData::BoundingBox() const {
  if (given_box_) return given_box_;
  if (box_ && !BodyShape::HasChanged(*this, box_made_)) return box_;
  if (IsUnlimited(*this)) return {};
  // An open or void box becomes nothing, which is not remembered: the next call measures again.
  box_ = ToBox(ExactBoxOf(ShapeOf(*this)));
  box_made_ = BodyShape::last_change;
  return box_;
}

std::optional<Box> RoughBoxOf(const BrepData& body) {
  if (IsUnlimited(body)) return {};
  Bnd_Box box;
  BRepBndLib::Add(ShapeOf(body), box, false);
  return ToBox(box);
}

}  // namespace kvn::kernel
