/*
 * Turns the free surfaces, curves and points of a part into one set of items. ConstructionOf
 * follows three chains that begin at the part, has the shared geometry reader decode each node,
 * and passes the result to SurfaceFrom or CurveFrom, which wrap it as a face or a wire. Each node
 * is made in a Losses::Try of its own, and geometry without an end is refused by throwing
 * Unreadable.
 */
#include "kernel/formats/parasolid/construction.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Builder.hxx>
#include <Precision.hxx>

#include "kernel/bodies/body_maker.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::parasolid {
namespace {

Ref<RepresentationItem> CurveFrom(const TransmittedCurve& made) {
  const double first = made.is_trimmed ? made.first : made.curve->FirstParameter(),
               last = made.is_trimmed ? made.last : made.curve->LastParameter();
  // Checked before the vertices are made, as an infinite parameter gives no place to put them.
  if (Precision::IsInfinite(first) || Precision::IsInfinite(last)) throw Unreadable{"curve without end"};
  const TopoDS_Edge edge =
      MakeEdge(made.curve, first, last, MakeVertex(made.curve->Value(first)), MakeVertex(made.curve->Value(last)));
  return Make<CurveItem>(WiresFromShape(edge).at(0));
}

Ref<RepresentationItem> SurfaceFrom(const Handle(Geom_Surface)& surface, bool is_plane) {
  // Planes skip the check for ends below: their face is made from the surface alone, with no
  // border.
  if (is_plane) {
    TopoDS_Face face;
    BRep_Builder().MakeFace(face, surface, Precision::Confusion());
    auto plane = Make<PlaneItem>();
    plane->brep = FromShape(face);
    return plane;
  }
  double bounds[4];
  surface->Bounds(bounds[0], bounds[1], bounds[2], bounds[3]);
  // One infinite bound is enough to refuse: a cylinder ends in u, at 0 and 2 pi, but not in v.
  for (const double bound : bounds)
    if (Precision::IsInfinite(bound)) throw Unreadable{"surface without end"};
  return Make<BrepModel>(FromShape(BRepBuilderAPI_MakeFace(surface, Precision::Confusion()).Face()));
}

}  // namespace

Ref<ItemSet> ConstructionOf(const Transmission& file, const Node& part, TransmittedGeometry& geometry, Losses& losses) {
  std::vector<Ref<RepresentationItem>> items;
  for (const Node& surface : file.Chain(part.To("surface"), "next"))
    losses.Try(
        [&] { items.push_back(SurfaceFrom(geometry.Surface(surface).surface, surface.type() == NodeType::Plane)); });
  for (const Node& curve : file.Chain(part.To("curve"), "next"))
    losses.Try([&] { items.push_back(CurveFrom(geometry.Curve(curve))); });
  auto points = Make<PointSet>();
  for (const Node& point : file.Chain(part.To("point"), "next"))
    losses.Try([&] {
      const gp_XYZ place = geometry.Position(point, "pvec");
      points->points.push_back({place.X(), place.Y(), place.Z()});
    });
  // All points share one item, which is left out when none was read.
  if (!points->points.empty()) items.push_back(points);
  if (items.empty()) return nullptr;
  auto set = Make<ItemSet>();
  set->set_name("Construction geometry");
  for (const Ref<RepresentationItem>& item : items) static_cast<void>(set->Add(item.get()));
  return set;
}

}  // namespace kvn::kernel::parasolid
