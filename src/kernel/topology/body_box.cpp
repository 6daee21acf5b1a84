// Boxes of bodies. The exact one stands on the vertices; edges and faces are looked into only where they may reach out.
#include <BRepAdaptor_Surface.hxx>
#include <BRepBndLib.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <ElCLib.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <optional>

#include "kernel/geometry/curve.h"
#include "kernel/geometry/ends.h"
#include "kernel/geometry/surface.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/topology/body_shape.h"
#include "kernel/topology/placed_shape.h"

namespace kvn::kernel {
namespace {

// A void or open box gives nothing, so callers never see infinite corners. The corners include the
// gap of the Bnd_Box, so a box made with tolerances comes out larger by them.
std::optional<Box> ToBox(const Bnd_Box& box) {
  if (box.IsVoid() || box.IsOpen()) return {};
  const gp_Pnt min = box.CornerMin(), max = box.CornerMax();
  return Box{{min.X(), min.Y(), min.Z()}, {max.X(), max.Y(), max.Z()}};
}

// A direction along an axis, forth or back; the box knows how far it reaches there.
struct Side {
  int axis;  // 1 to 3, as in gp
  int sign;
  // The sign makes "higher" mean "further out" on both sides of an axis: for {1, -1}, a point at x
  // = -5 has height 5 and one at x = 3 has height -3.
  double Of(const gp_XYZ& p) const { return sign * p.Coord(axis); }
  double Of(const gp_Pnt& p) const { return Of(p.XYZ()); }
  double Of(const gp_Vec& v) const { return Of(v.XYZ()); }
};
constexpr Side kSides[] = {{1, 1}, {1, -1}, {2, 1}, {2, -1}, {3, 1}, {3, -1}};

// The box grows only by points found on the shape. Vertices go first, then edges, then faces,
// because each step compares its candidates with the box so far and leaves out the costly search
// for whatever can't pass it.
class ExactBox {
 public:
  // Nothing when the shape has no end.
  static std::optional<Box> Of(const TopoDS_Shape& shape) {
    ExactBox box;
    // The maps hold each shared part once, so an edge between two faces is measured a single time.
    TopTools_IndexedMapOfShape vertices, edges, faces;
    TopExp::MapShapes(shape, TopAbs_VERTEX, vertices);
    TopExp::MapShapes(shape, TopAbs_EDGE, edges);
    TopExp::MapShapes(shape, TopAbs_FACE, faces);
    for (int i = 1; i <= vertices.Extent(); ++i) box.Add(BRep_Tool::Pnt(TopoDS::Vertex(vertices(i))));
    for (int i = 1; i <= edges.Extent(); ++i) box.AddEdge(TopoDS::Edge(edges(i)));
    for (int i = 1; i <= faces.Extent(); ++i) box.AddFace(TopoDS::Face(faces(i)));
    if (box.is_endless_ || box.box_.IsEmpty()) return {};
    return box.box_;
  }

 private:
  void Add(const gp_Pnt& p) { box_.Extend(Vec3{p.X(), p.Y(), p.Z()}); }
  // Has the same sign rule as Side::Of, so both can be compared directly: with box_.min.x = -5,
  // the side {1, -1} reaches 5. Means nothing while the box is empty.
  double Reach(Side side) const {
    const Vec3& corner = side.sign > 0 ? box_.max : box_.min;
    return side.sign * (side.axis == 1 ? corner.x : side.axis == 2 ? corner.y : corner.z);
  }
  // False only when no side of the rough box passes the exact one by more than the slack: a rough
  // maximum of 10.3 against 10 stays in with slack 0.5. An open box, or no exact box yet, counts
  // as reaching out. The rough box must not be void, since a void one has no corners to give.
  bool ReachesOut(const Bnd_Box& rough, double slack) const {
    if (rough.IsOpen() || box_.IsEmpty()) return true;
    return std::ranges::any_of(kSides, [&](Side side) {
      return side.Of(side.sign > 0 ? rough.CornerMax() : rough.CornerMin()) > Reach(side) + slack;
    });
  }

  void AddEdge(const TopoDS_Edge& edge) {
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
    // Degenerate edges, such as the pole of a sphere, have no curve in space; their vertex is in
    // the box already.
    if (curve.IsNull()) return;
    if (Precision::IsInfinite(first) || Precision::IsInfinite(last)) {
      is_endless_ = true;
      return;
    }
    const GeomAdaptor_Curve adaptor(curve, first, last);
    // A line is highest at one of its ends, and those are vertices.
    if (adaptor.GetType() == GeomAbs_Line) return;
    // Only the ratio of the radii matters to AddConic, so 1 and 1 do for a circle.
    if (adaptor.GetType() == GeomAbs_Circle) return AddConic(adaptor, adaptor.Circle().Position(), 1, 1);
    if (adaptor.GetType() == GeomAbs_Ellipse) {
      const gp_Elips ellipse = adaptor.Ellipse();
      return AddConic(adaptor, ellipse.Position(), ellipse.MajorRadius(), ellipse.MinorRadius());
    }
    // A spline stays within the hull of its poles, so no search is needed when the box holds them
    // all. For other curves the hull remains void, which leads to the search too.
    Bnd_Box hull;
    const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve);
    for (int i = 1; !spline.IsNull() && i <= spline->NbPoles(); ++i) hull.Add(spline->Pole(i));
    if (hull.IsVoid() || ReachesOut(hull, 0)) AddPeaks(adaptor);
  }

  // A coordinate of the conic is major * X * cos t + minor * Y * sin t plus a constant, with its
  // extremes at atan2(minor * Y, major * X) and half a turn later. For a circle in the xy plane,
  // axis 2 gives pi / 2 and 3 pi / 2.
  void AddConic(const GeomAdaptor_Curve& curve, const gp_Ax2& position, double major, double minor) {
    for (int axis = 1; axis <= 3; ++axis) {
      const double peak =
          std::atan2(minor * position.YDirection().Coord(axis), major * position.XDirection().Coord(axis));
      for (const double t : {peak, peak + M_PI}) {
        // Moves the angle into the turn that begins at the start of the arc, so one comparison
        // with its end tells whether the arc has it. An arc from 0 to pi keeps pi / 2 and drops 3
        // pi / 2.
        const double inside = ElCLib::InPeriod(t, curve.FirstParameter(), curve.FirstParameter() + 2 * M_PI);
        if (inside < curve.LastParameter()) Add(curve.Value(inside));
      }
    }
  }

  // Where the curve turns back, between samples whose tangents say so.
  void AddPeaks(const GeomAdaptor_Curve& curve) {
    // Between these ends the curve is smooth. A kink falls on an end, which is sampled itself, so
    // it needs no change of tangent to be found.
    const int spans = curve.NbIntervals(GeomAbs_CN);
    TColStd_Array1OfReal ends(1, spans + 1);
    curve.Intervals(ends, GeomAbs_CN);
    const bool is_spline = curve.GetType() == GeomAbs_BSplineCurve || curve.GetType() == GeomAbs_BezierCurve;
    const int samples = is_spline ? curve.Degree() + 1 : 16;
    gp_Pnt p, next_p;
    gp_Vec d, next_d;
    for (int span = 1; span <= spans; ++span) {
      const double step = (ends(span + 1) - ends(span)) / samples;
      for (int i = 0; i <= samples; ++i, p = next_p, d = next_d) {
        const double t = ends(span) + i * step;
        curve.D1(t, next_p, next_d);
        Add(next_p);
        for (Side side : kSides) {
          // The first sample of a span has no predecessor; p and d then still belong to the span
          // before. A peak towards the side lies where the curve rises at one sample and falls at
          // the next.
          if (i == 0 || !(side.Of(d) > 0 && side.Of(next_d) < 0)) continue;
          // Where the curve bends one way, it stays below both tangents. With heights 1 and 1,
          // slopes 2 and -2 and a step of 0.5, nothing gets above 2, so a box that reaches 2.5
          // saves the search.
          const double limit = std::min(side.Of(p) + side.Of(d) * step, side.Of(next_p) - side.Of(next_d) * step);
          if (limit > Reach(side)) Add(PeakBetween(curve, side, t - step, t));
        }
      }
    }
  }

  // Halves the stretch while the curve still rises at one end and no longer at the other. After 40
  // halvings about 1e-12 of the step is left, and the last middle is the peak.
  static gp_Pnt PeakBetween(const GeomAdaptor_Curve& curve, Side side, double rising, double falling) {
    gp_Pnt p;
    gp_Vec d;
    for (int i = 0; i < 40; ++i) {
      const double middle = (rising + falling) / 2;
      curve.D1(middle, p, d);
      (side.Of(d) > 0 ? rising : falling) = middle;
    }
    return p;
  }

  // Only surfaces that curve both ways have peaks away from their edges.
  void AddFace(const TopoDS_Face& face) {
    // Without edges nothing bounds the face, so the whole shape counts as endless.
    if (!TopExp_Explorer(face, TopAbs_EDGE).More()) {
      is_endless_ = true;
      return;
    }
    const BRepAdaptor_Surface surface(face);
    // Through every point of these surfaces runs a straight line. It leaves the face at the
    // borders, and one of its ends is at least as high as the point, so the edges have settled the
    // matter.
    switch (surface.GetType()) {
      case GeomAbs_Plane:
      case GeomAbs_Cylinder:
      case GeomAbs_Cone:
      case GeomAbs_SurfaceOfExtrusion:
        return;
      default:
        break;
    }
    Bnd_Box rough;
    BRepBndLib::Add(face, rough, false);
    // The rough box is widened by tolerances, so without the slack even faces that end at their
    // edges would be searched.
    if (ReachesOut(rough, 2 * BRep_Tool::Tolerance(face))) AddPeaks(face, surface);
  }

  void AddPeaks(const TopoDS_Face& face, const BRepAdaptor_Surface& surface);

  Box box_;
  // Once set it stays, and Of gives nothing whatever the box holds.
  bool is_endless_ = false;
};

// The highest points of a grid lead to the peaks.
class Grid {
 public:
  // Takes all the points at once, column by column, since they serve all six sides. The surface is
  // only referred to and must outlive the grid.
  explicit Grid(const BRepAdaptor_Surface& surface)
      : surface_(surface),
        u_{surface.FirstUParameter(), surface.LastUParameter()},
        v_{surface.FirstVParameter(), surface.LastVParameter()},
        columns_(Count(surface.NbUIntervals(GeomAbs_CN))),
        rows_(Count(surface.NbVIntervals(GeomAbs_CN))) {
    for (int i = 0; i <= columns_; ++i)
      for (int j = 0; j <= rows_; ++j) points_.push_back(surface.Value(U(i), V(j)));
  }

  // Calls visit(u, v) for each peak of the surface towards the side that may lie higher than the level.
  template <class Visit>
  void VisitPeaks(Side side, double level, Visit&& visit) const {
    for (int i = 0; i <= columns_; ++i) {
      for (int j = 0; j <= rows_; ++j) {
        const double height = side.Of(At(i, j));
        double lowest = height, highest = height;
        for (int k = std::max(i - 1, 0); k <= std::min(i + 1, columns_); ++k) {
          for (int l = std::max(j - 1, 0); l <= std::min(j + 1, rows_); ++l) {
            lowest = std::min(lowest, side.Of(At(k, l)));
            highest = std::max(highest, side.Of(At(k, l)));
          }
        }
        // Goes on only from points that no neighbour tops. The peak is expected to rise above the
        // point by no more than the point does above its lowest neighbour: with height 10 and
        // lowest 9, a level of 11 or more ends it here.
        if (highest > height || 2 * height - lowest <= level) continue;
        double u = U(i), v = V(j);
        // A failed climb has already moved u and v, so they go back to the grid point, which is
        // visited in its place.
        if (!Climb(side, u, v)) u = U(i), v = V(j);
        visit(u, v);
      }
    }
  }

 private:
  // Four steps for each smooth span, within bounds: 1 span gives 12 steps, 5 give 20, and 20 give
  // 48.
  static int Count(int spans) { return std::clamp(4 * spans, 12, 48); }
  double U(int i) const { return u_.min + u_.Length() * i / columns_; }
  double V(int j) const { return v_.min + v_.Length() * j / rows_; }
  const gp_Pnt& At(int i, int j) const { return points_[i * (rows_ + 1) + j]; }

  // Newton's way to where the surface is level. False when it leads over the border, where an edge is as high.
  bool Climb(Side side, double& u, double& v) const {
    gp_Pnt p;
    gp_Vec du, dv, duu, dvv, duv;
    for (int i = 0; i < 20; ++i) {
      // Solves for a step that makes both slopes zero, with a, b and c as the second derivatives
      // of the height.
      surface_.D2(u, v, p, du, dv, duu, dvv, duv);
      const double a = side.Of(duu), b = side.Of(duv), c = side.Of(dvv), determinant = a * c - b * b;
      // Gives up at saddles and flat places; written with a negation so that NaN ends here as
      // well.
      if (!(determinant > 0)) return false;
      const double step_u = (b * side.Of(dv) - c * side.Of(du)) / determinant;
      const double step_v = (b * side.Of(du) - a * side.Of(dv)) / determinant;
      u += step_u;
      v += step_v;
      if (!(u >= u_.min && u <= u_.max && v >= v_.min && v <= v_.max)) return false;
      if (std::abs(step_u) <= 1e-9 * u_.Length() && std::abs(step_v) <= 1e-9 * v_.Length()) return true;
    }
    return false;
  }

  const BRepAdaptor_Surface& surface_;
  Interval u_, v_;
  int columns_, rows_;
  std::vector<gp_Pnt> points_;
};

void ExactBox::AddPeaks(const TopoDS_Face& face, const BRepAdaptor_Surface& surface) {
  const Grid grid(surface);
  std::optional<BRepTopAdaptor_FClass2d> borders;
  for (Side side : kSides) {
    // The level is the reach before the first visit. The box may grow during the visits, so each
    // peak is compared with the present reach again.
    grid.VisitPeaks(side, Reach(side), [&](double u, double v) {
      const gp_Pnt peak = surface.Value(u, v);
      if (side.Of(peak) <= Reach(side)) return;
      // The classifier is made for the first peak that would enlarge the box and then kept for all
      // sides; many faces never need it.
      if (!borders) borders.emplace(face, Precision::PConfusion());
      if (borders->Perform(gp_Pnt2d(u, v)) != TopAbs_OUT) Add(peak);
    });
  }
}

bool IsUnlimited(const Face& face) {
  // Loops limit a face whatever its surface does. Without them its own domain counts, or that of
  // the surface when it has none.
  if (!face.surface() || !face.loops().empty()) return false;
  const Domain& domain = face.domain().IsEmpty() ? face.surface()->domain() : face.domain();
  const auto is_unlimited = [](Interval range) { return !HasStart(range) || !HasEnd(range); };
  return is_unlimited(domain.u) || is_unlimited(domain.v);
}

// Without making the graph: the shape tells as well.
bool IsUnlimited(const BrepData& body) {
  return body.HasGraph() && std::ranges::any_of(body.Faces(), [](const Face* face) { return IsUnlimited(*face); });
}

// Whether every axis stays parallel to one.
bool KeepsAxes(const Matrix4x4& placement) {
  for (int row = 0; row < 3; ++row) {
    const double* const axis = &placement.m[4 * row];
    // Two exact zeros in each row are needed: a quarter turn about z has the rows (0, -1, 0), (1,
    // 0, 0), (0, 0, 1) and passes. A tiny remainder in place of a zero only sends the caller the
    // slower, exact way. The fourth number of a row is not looked at.
    if (std::count(axis, axis + 3, 0.) < 2) return false;
  }
  return true;
}

Box VerticesBox(const TopoDS_Shape& shape) {
  Box box;
  for (TopExp_Explorer vertex(shape, TopAbs_VERTEX); vertex.More(); vertex.Next()) {
    const gp_Pnt p = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
    box.Extend(Vec3{p.X(), p.Y(), p.Z()});
  }
  return box;
}

// Nothing stays nothing. The scale must be positive, or min and max would change places.
std::optional<Box> Scaled(std::optional<Box> box, double scale) {
  return box ? Box{box->min * scale, box->max * scale} : box;
}

}  // namespace

// A given box wins over everything. The box made here is kept until the body changes; the lack of
// one isn't, so an endless shape is measured at each call.
std::optional<Box> BrepData::UnscaledBox() const try {
  if (given_box_) return given_box_;
  if (box_ && !BodyShape::HasChanged(*this, box_made_)) return box_;
  if (IsUnlimited(*this)) return {};
  // The shape has the scale in it, the kept box doesn't: at scale 1000, a shape 2000 long is kept
  // as 2.
  box_ = Scaled(ExactBox::Of(ShapeOf(*this)), 1 / Scale());
  box_made_ = BodyShape::last_change;
  return box_;
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

std::optional<Box> BrepData::BoundingBox() const { return Scaled(UnscaledBox(), Scale()); }

std::optional<Box> BrepData::BoundingBox(const Matrix4x4& placement) const try {
  const std::optional<Box> own = BoundingBox();
  // A box turned by quarter turns is still exact. Otherwise the box of the turned box would be too
  // large: a disc 2 wide, turned by 45 degrees in its plane, would get 2.83, so the placed shape
  // is measured anew.
  if (!own || KeepsAxes(placement)) return own ? placement.TransformBox(*own) : own;
  return ExactBox::Of(Placed(ShapeOf(*this), placement));
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

// Takes the quick box unless its diagonal is over 1.2 times that of the vertices. A sphere of
// radius 1 with vertices only at its poles has 3.46 against 2.4 and is measured exactly. Nothing
// is kept, and a given box is not asked for.
std::optional<Box> RoughBoxOf(const BrepData& body) {
  if (IsUnlimited(body)) return {};
  constexpr double kMost = 1.2;
  const TopoDS_Shape shape = ShapeOf(body);
  Bnd_Box rough;
  BRepBndLib::Add(shape, rough, false);
  const std::optional<Box> box = ToBox(rough);
  // The poles of splines may lie far outside of their faces.
  if (box && box->Diagonal() > kMost * VerticesBox(shape).Diagonal())
    if (const std::optional<Box> exact = ExactBox::Of(shape)) return exact;
  return box;
}

}  // namespace kvn::kernel
