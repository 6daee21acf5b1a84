// Makes the graph of a shape: see MakeConnexes.
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <unordered_map>

#include "kernel/geometry/occt.h"
#include "kernel/geometry/occt_surface.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/topology/body_shape.h"
#include "kernel/topology/outline.h"

namespace kvn::kernel {
namespace {

Sense SenseOf(const TopoDS_Shape& shape) {
  switch (shape.Orientation()) {
    case TopAbs_FORWARD:
      return Sense::Same;
    case TopAbs_REVERSED:
      return Sense::Reversed;
    default:
      return Sense::Unknown;
  }
}

bool IsPlane(Handle(Geom_Surface) surface) {
  if (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface); !trimmed.IsNull())
    surface = trimmed->BasisSurface();
  return surface->IsKind(STANDARD_TYPE(Geom_Plane));
}

// Splines lose their period, and so does what is made from them.
struct Periods {
  bool u = false, v = false;
};
Periods LostPeriodsOf(const Handle(Geom_Surface)& surface) {
  if (surface->IsKind(STANDARD_TYPE(Geom_BSplineSurface))) return {surface->IsUPeriodic(), surface->IsVPeriodic()};
  if (const auto offset = Handle(Geom_OffsetSurface)::DownCast(surface)) return LostPeriodsOf(offset->BasisSurface());
  const auto swept = Handle(Geom_SweptSurface)::DownCast(surface);
  if (!swept || !swept->BasisCurve()->IsKind(STANDARD_TYPE(Geom_BSplineCurve))) return {};
  const bool is_turned = swept->IsKind(STANDARD_TYPE(Geom_SurfaceOfRevolution));
  return {!is_turned && surface->IsUPeriodic(), is_turned && surface->IsVPeriodic()};
}

// A circle without radius, say, is none: its edge has shrunk to a point.
template <class GeomCurve>
Ref<Curve> CurveOrNull(const Handle(GeomCurve)& curve, Interval range) try {
  return curve.IsNull() ? nullptr : FromOcct(curve, range);
} catch (const GeometryError&) {
  return nullptr;
}

class GraphMaker {
 public:
  Ref<Shell> MakeShell(const TopoDS_Shape& shape, bool solid) {
    auto shell = Make<Shell>();
    shell->closed = solid;
    for (const TopoDS_Face& face : FacesOf(shape)) shell->Add(TheFace(face), SenseOf(face));
    return shell;
  }

 private:
  struct KnownSurface {
    Ref<Surface> surface;
    TopLoc_Location location;
    Domain whole, used;  // used: by its faces
  };

  // An item that two shapes share is made once.
  template <class T, class Shape, class MakeItem>
  T* Once(TopTools_IndexedMapOfShape& map, std::vector<Ref<T>>& items, const Shape& shape, MakeItem&& make) {
    const auto position = static_cast<size_t>(map.Add(shape)) - 1;
    if (position == items.size()) items.push_back(make(shape));
    return items[position].get();
  }

  Face* TheFace(const TopoDS_Face& face) {
    return Once(face_map_, faces_, face, [this](const TopoDS_Face& face) { return MakeFace(face); });
  }
  Edge* TheEdge(const TopoDS_Edge& edge) {
    return Once(edge_map_, edges_, edge, [this](const TopoDS_Edge& edge) { return MakeEdge(edge); });
  }
  Vertex* TheVertex(const TopoDS_Vertex& vertex) {
    if (vertex.IsNull()) return nullptr;
    return Once(vertex_map_, vertices_, vertex, [](const TopoDS_Vertex& vertex) -> Ref<Vertex> {
      const gp_Pnt point = BRep_Tool::Pnt(vertex);
      return Make<UniqueVertex>(Vec3{point.X(), point.Y(), point.Z()}, BRep_Tool::Tolerance(vertex));
    });
  }

  Ref<Face> MakeFace(const TopoDS_Face& shape) {
    TopLoc_Location location;
    const Handle(Geom_Surface)& surface = BRep_Tool::Surface(shape, location);
    const Ref<Surface> own = OwnSurfaceOf(shape);
    auto face = Make<Face>(own ? own.get() : TheSurface(surface, location));
    face->tolerance = BRep_Tool::Tolerance(shape);
    const bool is_plane = IsPlane(surface);
    const auto forward = TopoDS::Face(shape.Oriented(TopAbs_FORWARD));
    for (const TopoDS_Wire& wire : LoopsOf(shape)) {
      auto loop = Make<Loop>();
      for (const TopoDS_Edge& edge : CoEdgesOf(wire, shape)) loop->Add(MakeCoEdge(edge, forward, is_plane).get());
      face->Add(loop.get());
    }
    face->outer_loop = face->FindOuterLoop();
    EndSurface(*face, surfaces_[surface.get()]);
    return face;
  }

  Ref<CoEdge> MakeCoEdge(const TopoDS_Edge& shape, const TopoDS_Face& face, bool is_plane) {
    Edge* const edge = TheEdge(shape);
    const Sense sense = SenseOf(shape);
    auto coedge = Make<CoEdge>(edge, sense, sense);
    if (!is_plane) {  // there, the edge's curve tells it all
      double first, last;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(shape, face, first, last);
      if (!curve.IsNull()) coedge->SetUvCurve(CurveOrNull(curve, {first, last}).get());
    }
    // Those who share an edge form a ring.
    CoEdge*& previous = last_uses_[edge_map_.FindIndex(shape) - 1];
    if (previous) {
      coedge->SetNeighbour(previous->neighbour() ? previous->neighbour() : previous);
      previous->SetNeighbour(coedge.get());
    }
    previous = coedge.get();
    return coedge;
  }

  Ref<Edge> MakeEdge(const TopoDS_Edge& shape) {
    last_uses_.push_back(nullptr);
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(shape, first, last);
    if (curve.IsNull()) BRep_Tool::Range(shape, first, last);
    TopoDS_Vertex start, end;
    TopExp::Vertices(shape, start, end);
    const Interval interval{first, last};
    auto edge = Make<Edge>(CurveOrNull(curve, interval).get(), interval, TheVertex(start), TheVertex(end));
    edge->tolerance = BRep_Tool::Tolerance(shape);
    return edge;
  }

  // Faces cut from one surface share it.
  Surface* TheSurface(const Handle(Geom_Surface)& surface, const TopLoc_Location& location) {
    KnownSurface& known = surfaces_[surface.get()];
    if (!known.surface || known.location != location) {
      const Handle(Geom_Surface) placed =
          location.IsIdentity() ? surface
                                : Handle(Geom_Surface)::DownCast(surface->Transformed(location.Transformation()));
      known = {FromOcct(placed), location, {}, {kUntrimmed, kUntrimmed}};
      known.whole = known.surface->domain();
    }
    return known.surface.get();
  }

  // The face's own surface where the shared one would leave open how it lies on it; null for all others. One that would
  // open within the face gets its ends elsewhere.
  static Ref<Surface> OwnSurfaceOf(const TopoDS_Face& face) {
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(face);  // at its place
    const Periods lost = LostPeriodsOf(surface);
    if (!lost.u && !lost.v && !MayHaveTwin(*surface)) return nullptr;
    const Domain used = ReachOf(face);
    if (const Handle(Geom_Surface) single = WithoutTwin(surface, used.v); single != surface) return FromOcct(single);
    Domain whole;
    surface->Bounds(whole.u.min, whole.u.max, whole.v.min, whole.v.max);
    const auto move = [](Interval& whole, Interval used) {
      const double slack = 1e-7 * whole.Length(), start = (used.min + used.max - whole.Length()) / 2;
      if (used.min > whole.min - slack && used.max < whole.max + slack) return false;
      whole = {start, start + whole.Length()};
      return true;
    };
    const bool across_u = lost.u && move(whole.u, used.u), across_v = lost.v && move(whole.v, used.v);
    return across_u || across_v ? FromOcct(surface, whole) : nullptr;
  }

  // Planes and the like reach as far as their faces.
  static void EndSurface(const Face& face, KnownSurface& known) {
    const bool endless_u = known.whole.u == Curve::kUnlimited, endless_v = known.whole.v == Curve::kUnlimited;
    if (face.loops().empty() || !(endless_u || endless_v)) return;
    const Domain range = Outline(face).RangeOf(*face.loops()[face.outer_loop]);
    if (range.IsEmpty()) return;
    const auto extend = [](Interval& all, Interval more) {
      all = all.IsEmpty() ? more : Interval{std::min(all.min, more.min), std::max(all.max, more.max)};
    };
    extend(known.used.u, range.u);
    extend(known.used.v, range.v);
    known.surface->Trim({endless_u ? known.used.u : known.whole.u, endless_v ? known.used.v : known.whole.v});
  }

  TopTools_IndexedMapOfShape face_map_, edge_map_, vertex_map_;
  std::vector<Ref<Face>> faces_;
  std::vector<Ref<Edge>> edges_;
  std::vector<Ref<Vertex>> vertices_;
  std::vector<CoEdge*> last_uses_;  // of the edges
  std::unordered_map<const Geom_Surface*, KnownSurface> surfaces_;
};

}  // namespace

std::vector<Ref<Connex>> MakeConnexes(const TopoDS_Shape& shape) try {
  GraphMaker maker;
  std::vector<Ref<Connex>> connexes;
  for (const ConnexShape& part : ConnexesOf(shape)) {
    connexes.push_back(Make<Connex>());
    for (const TopoDS_Shape& shell : part.shells) connexes.back()->shells.push_back(maker.MakeShell(shell, part.solid));
  }
  return connexes;
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel
