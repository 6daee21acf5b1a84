#include "kernel/engines/face_point_test.h"

#include <BRep_Tool.hxx>
#include <Geom2dAPI_ProjectPointOnCurve.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "kernel/engines/face_border.h"
#include "kernel/geometry/error.h"
#include "kernel/geometry/occt_surface.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

// A body around the face alone, for as long as its shape is made.
TopoDS_Face ShapeOf(Face& face) {
  Ref<Face> kept(&face);  // it may be free-standing, and must be so again
  std::vector<TopoDS_Face> shapes;
  const auto make = [&] {
    auto shell = Make<Shell>();
    shell->Add(&face);
    auto connex = Make<Connex>();
    connex->shells.push_back(shell);
    auto body = Make<BrepData>();
    body->Add(connex.get());
    shapes = FacesOf(*body);
  };
  try {
    make();
  } catch (...) {
    kept.Release();
    throw;
  }
  kept.Release();
  if (shapes.size() != 1) throw GeometryError("a face has no shape");
  return shapes[0];
}

// In parameters.
bool IsNearBorder(const TopoDS_Face& face, const gp_Pnt2d& point, double tolerance) {
  for (TopExp_Explorer e(face, TopAbs_EDGE); e.More(); e.Next()) {
    double first, last;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(e.Current()), face, first, last);
    if (curve.IsNull()) continue;
    if (std::min(point.Distance(curve->Value(first)), point.Distance(curve->Value(last))) <= tolerance) return true;
    const Geom2dAPI_ProjectPointOnCurve foot(point, curve, first, last);
    if (foot.NbPoints() > 0 && foot.LowerDistance() <= tolerance) return true;
  }
  return false;
}

}  // namespace

struct FacePointTest::Known {
  explicit Known(Face& face)
      : face(&face),
        surface(face.surface()),
        from_host(ToOcct(*surface).parameters),
        shape(ShapeOf(face)),
        border(shape) {}

  Weak<Face> face;
  const Surface* surface;
  UvMap from_host;
  TopoDS_Face shape;
  FaceBorder border;
};

FacePointTest::FacePointTest(size_t capacity) : capacity_(std::max<size_t>(capacity, 1)) {}
FacePointTest::~FacePointTest() = default;

bool FacePointTest::IsInside(Face& face, Vec2 uv, double tolerance) try {
  if (!face.surface()) throw GeometryError("a face has no surface");
  const auto found = std::ranges::find_if(
      known_, [&](const Known& known) { return known.face.get() == &face && known.surface == face.surface(); });
  if (found != known_.end()) {
    known_.splice(known_.begin(), known_, found);
  } else {
    known_.emplace_front(face);
    if (known_.size() > capacity_) known_.pop_back();
  }
  Known& known = known_.front();
  const Vec2 own = known.border.Unrolled(known.from_host(uv));
  const gp_Pnt2d point(own.x, own.y);
  if (known.border.Contains(own)) return true;
  // The border itself lies beside something inside.
  const double step = 1e-9 * (1 + std::abs(own.x) + std::abs(own.y));
  for (const Vec2 way : {Vec2{1, 1}, {1, -1}, {-1, 1}, {-1, -1}})
    if (known.border.Contains(own + way * step)) return true;
  return tolerance > 0 && IsNearBorder(known.shape, point, tolerance);
} catch (const Standard_Failure& failure) {
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel
