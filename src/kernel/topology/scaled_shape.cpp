#include "kernel/topology/scaled_shape.h"

#include <BRepTools_Modification.hxx>
#include <BRepTools_Modifier.hxx>
#include <BRepTools_TrsfModification.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Poly_Triangulation.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>

#include "kernel/bodies/body_finisher.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/occt.h"
#include "kernel/geometry/occt_surface.h"
#include "kernel/geometry/surface_query.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

Handle(Geom_Surface) Untrimmed(Handle(Geom_Surface) surface) {
  while (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface))
    surface = trimmed->BasisSurface();
  return surface;
}

gp_Pnt Moved(const gp_Pnt& point, const Matrix4x4& matrix) {
  const Vec3 moved = matrix.TransformPoint({point.X(), point.Y(), point.Z()});
  return {moved.x, moved.y, moved.z};
}

// Of a face that has no surface; others are meshed anew. Mirrored, the triangles turn, since the face doesn't.
Handle(Poly_Triangulation) MovedTriangles(const TopoDS_Face& face, const Matrix4x4& matrix) {
  TopLoc_Location place;
  const Handle(Poly_Triangulation)& old = BRep_Tool::Triangulation(face, place);
  if (old.IsNull() || !BRep_Tool::Surface(face).IsNull()) return nullptr;
  const gp_Trsf& at = place;
  const Handle(Poly_Triangulation) mesh = old->Copy();
  for (int i = 1; i <= mesh->NbNodes(); ++i) mesh->SetNode(i, Moved(mesh->Node(i).Transformed(at), matrix));
  for (int i = 1; i <= mesh->NbNodes() && mesh->HasNormals(); ++i) {
    const gp_Dir normal = mesh->Normal(i).Transformed(at);
    const Vec3 moved = matrix.TransformNormal({normal.X(), normal.Y(), normal.Z()});
    mesh->SetNormal(i, gp_Dir(moved.x, moved.y, moved.z));
  }
  for (int i = 1; i <= mesh->NbTriangles() && matrix.Determinant() < 0; ++i) {
    const Poly_Triangle& triangle = mesh->Triangle(i);
    mesh->SetTriangle(i, {triangle(1), triangle(3), triangle(2)});
  }
  return mesh;
}

// The same in all directions: everything keeps its kind.
class Scaling final : public BRepTools_TrsfModification {
 public:
  explicit Scaling(const Matrix4x4& matrix) : BRepTools_TrsfModification(TrsfOf(matrix)), matrix_(matrix) {}

  bool NewSurface(const TopoDS_Face& face, Handle(Geom_Surface)& surface, TopLoc_Location& place, double& tolerance,
                  bool& turns_wires, bool& turns_face) override {
    return !BRep_Tool::Surface(face).IsNull() &&
           BRepTools_TrsfModification::NewSurface(face, surface, place, tolerance, turns_wires, turns_face);
  }
  bool NewTriangulation(const TopoDS_Face& face, Handle(Poly_Triangulation)& mesh) override {
    mesh = MovedTriangles(face, matrix_);
    return !mesh.IsNull();
  }

 private:
  const Matrix4x4& matrix_;
};

// Splines keep their parameters when their poles move, and so do those that other curves and surfaces become before:
// what lies on a surface stays where it is.
class Stretching final : public BRepTools_Modification {
 public:
  // Splines stand in for others within the resolution, of the shape as it is.
  Stretching(const Matrix4x4& matrix, double resolution)
      : matrix_(matrix), resolution_(resolution), most_(Length(matrix.AxisScales())) {}

  bool NewSurface(const TopoDS_Face& face, Handle(Geom_Surface)& surface, TopLoc_Location& place, double& tolerance,
                  bool& turns_wires, bool& turns_face) override {
    const Handle(Geom_Surface) old = Untrimmed(BRep_Tool::Surface(face));
    if (old.IsNull()) return false;  // triangles only
    if (const auto plane = Handle(Geom_Plane)::DownCast(old)) surface = Moved(*plane);
    else surface = Moved(SplineOf(old, face));
    place = {}, tolerance = Widened(BRep_Tool::Tolerance(face));
    turns_wires = false, turns_face = matrix_.Determinant() < 0;
    return true;
  }
  bool NewCurve(const TopoDS_Edge& edge, Handle(Geom_Curve)& curve, TopLoc_Location& place,
                double& tolerance) override {
    double first, last;
    const Handle(Geom_Curve) old = BRep_Tool::Curve(edge, first, last);
    curve = old.IsNull() ? nullptr : Moved(SplineOf(old, {first, last}));
    place = {}, tolerance = Widened(BRep_Tool::Tolerance(edge));
    return true;
  }
  bool NewPoint(const TopoDS_Vertex& vertex, gp_Pnt& point, double& tolerance) override {
    point = Moved(BRep_Tool::Pnt(vertex)), tolerance = Widened(BRep_Tool::Tolerance(vertex));
    return true;
  }
  bool NewCurve2d(const TopoDS_Edge& edge, const TopoDS_Face& face, const TopoDS_Edge&, const TopoDS_Face&,
                  Handle(Geom2d_Curve)& curve, double& tolerance) override {
    if (Untrimmed(BRep_Tool::Surface(face))->IsKind(STANDARD_TYPE(Geom_Plane))) return false;  // planes need none
    double first, last;
    curve = BRep_Tool::CurveOnSurface(edge, face, first, last), tolerance = Widened(BRep_Tool::Tolerance(edge));
    return !curve.IsNull();
  }
  bool NewParameter(const TopoDS_Vertex&, const TopoDS_Edge&, double&, double&) override { return false; }
  GeomAbs_Shape Continuity(const TopoDS_Edge& edge, const TopoDS_Face& a, const TopoDS_Face& b, const TopoDS_Edge&,
                           const TopoDS_Face&, const TopoDS_Face&) override {
    return BRep_Tool::Continuity(edge, a, b);
  }
  bool NewTriangulation(const TopoDS_Face& face, Handle(Poly_Triangulation)& mesh) override {
    mesh = MovedTriangles(face, matrix_);
    return !mesh.IsNull();
  }

 private:
  double Widened(double tolerance) const { return most_ * (tolerance + 2 * resolution_); }

  gp_Pnt Moved(const gp_Pnt& point) const { return kernel::Moved(point, matrix_); }
  gp_Vec Moved(const gp_Dir& way) const {
    const Vec3 moved = matrix_.TransformVector({way.X(), way.Y(), way.Z()});
    return {moved.x, moved.y, moved.z};
  }
  Handle(Geom_Surface) Moved(const Geom_Plane& plane) const {
    const gp_Ax3& axes = plane.Position();
    const gp_Vec x = Moved(axes.XDirection()), y = Moved(axes.YDirection());
    return new Geom_Plane(gp_Ax3(Moved(axes.Location()), x.Crossed(y), x));
  }
  Handle(Geom_Surface) Moved(const Handle(Geom_BSplineSurface)& spline) const {
    for (int i = 1; i <= spline->NbUPoles(); ++i)
      for (int j = 1; j <= spline->NbVPoles(); ++j) spline->SetPole(i, j, Moved(spline->Pole(i, j)));
    return Handle(Geom_Surface)(spline);
  }
  Handle(Geom_Curve) Moved(const Handle(Geom_BSplineCurve)& spline) const {
    for (int i = 1; i <= spline->NbPoles(); ++i) spline->SetPole(i, Moved(spline->Pole(i)));
    return Handle(Geom_Curve)(spline);
  }

  // Those that the caller may change.
  Handle(Geom_BSplineSurface) SplineOf(const Handle(Geom_Surface)& surface, const TopoDS_Face& face) const {
    if (const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface))
      return Handle(Geom_BSplineSurface)::DownCast(spline->Copy());
    Domain part = ReachOf(face);
    if (part.IsEmpty()) surface->Bounds(part.u.min, part.u.max, part.v.min, part.v.max);
    // Threads go round and round, the spline once.
    const auto end_after_period = [](Interval& range, bool is_periodic, double period) {
      if (is_periodic) range.max = std::min(range.max, range.min + period);
    };
    end_after_period(part.u, surface->IsUPeriodic(), surface->IsUPeriodic() ? surface->UPeriod() : 0);
    end_after_period(part.v, surface->IsVPeriodic(), surface->IsVPeriodic() ? surface->VPeriod() : 0);
    const Ref<Surface> ours = FromOcct(surface, part);
    const auto spline = ToOcct(*ToNurbs(*ours, ours->domain(), resolution_, true)).surface;
    return Handle(Geom_BSplineSurface)::DownCast(Periodic(spline));
  }
  Handle(Geom_BSplineCurve) SplineOf(const Handle(Geom_Curve)& curve, Interval range) const {
    if (const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve))
      return Handle(Geom_BSplineCurve)::DownCast(spline->Copy());
    return Handle(Geom_BSplineCurve)::DownCast(ToOcct(*ToNurbs(*FromOcct(curve, range), resolution_, true)).curve);
  }

  const Matrix4x4& matrix_;
  const double resolution_;
  const double most_;  // that a length can grow by
};

}  // namespace

TopoDS_Shape Scaled(const TopoDS_Shape& shape, const Matrix4x4& matrix) {
  constexpr double kResolution = 1e-8;
  Handle(BRepTools_Modification) change;
  if (matrix.UniformScale()) change = new Scaling(matrix);
  else change = new Stretching(matrix, kResolution * SizeOf(shape));
  return BRepTools_Modifier(shape, change).ModifiedShape(shape);
}

}  // namespace kvn::kernel
