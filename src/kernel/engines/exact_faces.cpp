#include "kernel/engines/exact_faces.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>

namespace kvn::kernel {

struct FaceProjector::Edge {
  BRepAdaptor_Curve curve;
  std::vector<std::pair<double, Vec3>> samples;
  bool is_closed;
};

struct FaceProjector::Trim {
  explicit Trim(const TopoDS_Face& face) : classifier(face, Precision::PConfusion()) {}
  BRepTopAdaptor_FClass2d classifier;
};

FaceProjector::FaceProjector(const TopoDS_Face& face)
    : surface_(face, false),
      trim_(std::make_unique<Trim>(face)),
      sign_(face.Orientation() == TopAbs_REVERSED ? -1 : 1) {
  for (TopExp_Explorer e(face, TopAbs_EDGE); e.More(); e.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(e.Current());
    if (BRep_Tool::Degenerated(edge)) tips_.push_back(ToVec(BRep_Tool::Pnt(TopExp::FirstVertex(edge)).XYZ()));
    if (BRep_Tool::Degenerated(edge) || BRep_Tool::IsClosed(edge, face)) continue;  // seams don't end a face
    Edge& added = edges_.emplace_back(Edge{BRepAdaptor_Curve(edge), {}, false});
    const double first = added.curve.FirstParameter(), last = added.curve.LastParameter();
    const int count = added.curve.GetType() == GeomAbs_Line ? 1 : 16;
    for (int i = 0; i <= count; ++i) {
      const double t = first + (last - first) * i / count;
      added.samples.emplace_back(t, ToVec(added.curve.Value(t).XYZ()));
    }
    added.is_closed = Distance(added.samples.front().second, added.samples.back().second) < 1e-7;
  }
}
FaceProjector::~FaceProjector() = default;

// Newton, never farther away: at the tip of a cone it would leave for the other half.
Vec2 FaceProjector::FindFoot(Vec3 p, Vec2 uv) const {
  const bool is_plane = surface_.GetType() == GeomAbs_Plane;
  gp_Pnt q;
  gp_Vec u, v, uu, vv, mixed;
  Vec2 from = uv;
  double least = std::numeric_limits<double>::max();
  for (int step = 0; step < 20; ++step) {
    if (is_plane) surface_.D1(uv.x, uv.y, q, u, v);
    else surface_.D2(uv.x, uv.y, q, u, v, uu, vv, mixed);
    const gp_Vec r(ToPnt(p), q);
    if (r * r > least * (1 + 1e-12) + 1e-20) {
      uv = (uv + from) * 0.5;
      continue;
    }
    least = r * r, from = uv;
    const double gu = r * u, gv = r * v;
    double a = u * u, b = u * v, d = v * v;
    if (!is_plane) {
      const double a2 = a + r * uu, b2 = b + r * mixed, d2 = d + r * vv;
      if (a2 > 0.1 * a && a2 * d2 - b2 * b2 > 0.01 * a * d) a = a2, b = b2, d = d2;  // else not near a minimum yet
    }
    const double det = a * d - b * b;
    if (!(det > 1e-14 * a * d)) break;
    const double du = (b * gv - d * gu) / det, dv = (b * gu - a * gv) / det;
    uv = {uv.x + du, uv.y + dv};
    if (is_plane || du * du * a + dv * dv * d < 1e-16) break;
  }
  return uv;
}

gp_Pnt FaceProjector::NearestOnBorder(Vec3 p) const {
  gp_Pnt nearest;
  double best = std::numeric_limits<double>::max();
  const auto offer = [&](const gp_Pnt& q) {
    if (const double square = q.SquareDistance(ToPnt(p)); square < best) best = square, nearest = q;
  };
  for (Vec3 tip : tips_) offer(ToPnt(tip));
  for (const Edge& edge : edges_) {
    // From the nearest sample along the curve; lines need no search.
    double t = 0, near = std::numeric_limits<double>::max();
    for (const auto& [at, sample] : edge.samples)
      if (const Vec3 d = sample - p; Dot(d, d) < near) near = Dot(d, d), t = at;
    const double first = edge.curve.FirstParameter(), last = edge.curve.LastParameter();
    gp_Pnt on;
    gp_Vec d1, d2;
    for (int step = 0; step < 10; ++step) {
      edge.curve.D2(t, on, d1, d2);
      const gp_Vec r(ToPnt(p), on);
      const double slope = r * d1, gauss = d1 * d1, bend = gauss + r * d2;
      if (!(gauss > 0)) break;
      double next = t - slope / (bend > 0.1 * gauss ? bend : gauss);
      if (edge.is_closed && (next < first || next > last))
        next += next < first ? last - first : first - last;  // on past its start
      next = std::clamp(next, first, last);
      const double moved = std::abs(next - t) * std::sqrt(gauss);
      t = next;
      if (moved < 1e-9) break;
    }
    offer(edge.curve.Value(t));
  }
  return nearest;
}

FaceProjector::Place FaceProjector::Project(Vec3 p, Vec2 guess) {
  Place place{{}, FindFoot(p, guess)};
  gp_Pnt q;
  gp_Vec u, v;
  surface_.D1(place.uv.x, place.uv.y, q, u, v);
  place.on_edge = trim_->classifier.Perform(gp_Pnt2d(place.uv.x, place.uv.y)) == TopAbs_OUT;
  if (place.on_edge && !(edges_.empty() && tips_.empty())) {
    q = NearestOnBorder(p);
    place.uv = FindFoot(ToVec(q.XYZ()), place.uv);
    gp_Pnt below;
    surface_.D1(place.uv.x, place.uv.y, below, u, v);
  }
  if (u.Crossed(v).Magnitude() < 1e-9 * (u.SquareMagnitude() + v.SquareMagnitude())) {  // at a pole; near it is fine
    const Vec2 middle{(surface_.FirstUParameter() + surface_.LastUParameter()) / 2,
                      (surface_.FirstVParameter() + surface_.LastVParameter()) / 2};
    const Vec2 near = place.uv * 0.9999 + middle * 0.0001;
    gp_Pnt beside;
    surface_.D1(near.x, near.y, beside, u, v);
  }
  place.point = ToVec(q.XYZ()), place.distance = Distance(place.point, p);
  if (u.Crossed(v) * sign_ * gp_Vec(q, ToPnt(p)) < 0) place.distance = -place.distance;
  return place;
}

Vec3 FaceProjector::NormalAt(Vec2 uv) const {
  gp_Pnt p;
  gp_Vec u, v;
  surface_.D1(uv.x, uv.y, p, u, v);
  return Normalized(ToVec(u.Crossed(v).XYZ()) * sign_);
}

ExactFaces::ExactFaces(std::vector<TopoDS_Face> faces, std::vector<UvMap> from_host)
    : faces_(std::move(faces)),
      from_host_(std::move(from_host)),
      surfaces_(faces_.size()),
      projectors_(faces_.size()) {}

const TopoDS_Edge& ExactFaces::EdgeAt(uint32_t position) const { return TopoDS::Edge(edges_(int(position) + 1)); }

const BRepAdaptor_Surface& ExactFaces::SurfaceOf(uint32_t face) {
  if (!surfaces_[face]) surfaces_[face] = std::make_unique<BRepAdaptor_Surface>(faces_[face], false);
  return *surfaces_[face];
}

FaceProjector& ExactFaces::ProjectorOf(uint32_t face) {
  if (!projectors_[face]) projectors_[face] = std::make_unique<FaceProjector>(faces_[face]);
  return *projectors_[face];
}

}  // namespace kvn::kernel
