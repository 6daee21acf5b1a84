#include "kernel/engines/turns.h"

#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <deque>
#include <vector>

#include "kernel/engines/surface_foot.h"

namespace kvn::kernel {
namespace {

struct TurningFace {
  TopoDS_Face shape;
  FootFinder surface;
  Domain part;
  int group = 0;     // of those that can become one; 0 for none yet
  double shift = 0;  // along u, to where it stands in the group

  explicit TurningFace(const TopoDS_Face& face) : shape(face), surface(face) {
    BRepTools::UVBounds(face, part.u.min, part.u.max, part.v.min, part.v.max);
  }
};

double MiddleOn(const TopoDS_Face& face, const TopoDS_Edge& edge) {
  double first, last;
  return BRep_Tool::CurveOnSurface(edge, face, first, last)->Value((first + last) / 2).X();
}

bool IsSameSurface(const TurningFace& a, const TurningFace& b) {
  constexpr double kNear = 1e-6;
  for (const double share : {0.1, 0.5, 0.8}) {
    const Vec2 uv{b.part.u.min + b.part.u.Length() * share, b.part.v.min + b.part.v.Length() * share};
    const Vec3 point = ToVec(b.surface.surface().Value(uv.x, uv.y).XYZ());
    if (Distance(a.surface.Find(point, uv).point, point) > kNear) return false;
  }
  return true;
}

class Turns {
 public:
  explicit Turns(const TopoDS_Shape& shape) {
    TopExp::MapShapesAndUniqueAncestors(shape, TopAbs_EDGE, TopAbs_FACE, faces_at_);
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next())
      if (places_.Add(face.Current()) > int(faces_.size())) faces_.emplace_back(TopoDS::Face(face.Current()));
  }

  TopTools_MapOfShape EdgesBetween() {
    TopTools_MapOfShape edges;
    for (TurningFace& face : faces_)
      if (face.group == 0 && face.surface.has_formula() && face.surface.surface().IsUPeriodic()) Gather(face);
    for (int i = 1; i <= faces_at_.Extent(); ++i)
      if (faces_at_(i).Extent() == 2) {
        const TurningFace &a = At(faces_at_(i).First()), &b = At(faces_at_(i).Last());
        if (a.group != b.group && a.group != 0 && b.group != 0 && IsSameSurface(a, b)) edges.Add(faces_at_.FindKey(i));
      }
    return edges;
  }

 private:
  TurningFace& At(const TopoDS_Shape& face) { return faces_[places_.FindIndex(face) - 1]; }

  void Gather(TurningFace& first) {
    first.group = ++groups_;
    Interval range = first.part.u;
    const double period = first.surface.surface().UPeriod();
    std::vector<const TurningFace*> open{&first};
    while (!open.empty()) {
      const TurningFace& face = *open.back();
      open.pop_back();
      for (TopExp_Explorer edge(face.shape, TopAbs_EDGE); edge.More(); edge.Next())
        for (const TopoDS_Shape& neighbour : faces_at_.FindFromKey(edge.Current())) {
          TurningFace& other = At(neighbour);
          if (other.group != 0 || !IsSameSurface(face, other)) continue;
          const TopoDS_Edge& border = TopoDS::Edge(edge.Current());
          const double apart = face.shift + MiddleOn(face.shape, border) - MiddleOn(other.shape, border);
          const Interval both{std::min(range.min, other.part.u.min + apart),
                              std::max(range.max, other.part.u.max + apart)};
          if (both.Length() > period * (1 + 1e-6)) continue;
          range = both, other.group = groups_, other.shift = apart;
          open.push_back(&other);
        }
    }
  }

  TopTools_IndexedDataMapOfShapeListOfShape faces_at_;
  TopTools_IndexedMapOfShape places_;
  std::deque<TurningFace> faces_;
  int groups_ = 0;
};

}  // namespace

TopTools_MapOfShape EdgesBetweenTurns(const TopoDS_Shape& shape) { return Turns(shape).EdgesBetween(); }

}  // namespace kvn::kernel
