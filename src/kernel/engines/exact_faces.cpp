/*
 * Answers questions about exact faces: the nearest place to a point, with its signed distance, and
 * the normal there. FaceProjector looks for a foot on the whole surface first and turns to the
 * border if that foot lies outside the face. ExactFaces makes adaptors and projectors on first use
 * and keeps them.
 */
#include "kernel/engines/exact_faces.h"

#include <TopoDS.hxx>

namespace kvn::kernel {

FaceProjector::FaceProjector(const TopoDS_Face& face)
    : feet_(face), border_(face), sign_(face.Orientation() == TopAbs_REVERSED ? -1 : 1) {}

FaceProjector::Place FaceProjector::Project(Vec3 p, Vec2 guess) const {
  FootFinder::Foot foot = feet_.Find(p, guess);
  bool on_edge = false;
  if (foot.at_end || !border_.Contains(foot.uv)) {
    if (const auto nearest = border_.NearestTo(p)) {
      on_edge = true;
      // The parameters are found anew for the border point, but the point itself is kept, so that
      // the distance is measured to the border.
      foot = feet_.Find(*nearest, feet_.has_formula() ? foot.uv : guess), foot.point = *nearest;
    }
  }
  const Vec3 normal = foot.normal == Vec3() ? NormalAtPole(foot.uv, p - foot.point) : foot.normal * sign_;
  const double distance = Distance(foot.point, p), height = Dot(normal, p - foot.point);
  // A point 3 above the face and 4 beside its edge is 5 away and gets 3 / 5 = 0.6; straight above
  // it is 1.
  const double facing = distance > 1e-9 ? std::abs(height) / (distance * Length(normal)) : 1;
  return {foot.point, foot.uv, height < 0 ? -distance : distance, on_edge, facing};
}

Vec3 FaceProjector::NormalAt(Vec2 uv) const {
  gp_Pnt p;
  gp_Vec u, v;
  feet_.surface().D1(uv.x, uv.y, p, u, v);
  return Normalized(ToVec(u.Crossed(v).XYZ()) * sign_);
}

Vec3 FaceProjector::NormalAtPole(Vec2 pole, Vec3 direction) const {
  const BRepAdaptor_Surface& surface = feet_.surface();
  const Vec2 first{surface.FirstUParameter(), surface.FirstVParameter()},
      last{surface.LastUParameter(), surface.LastVParameter()};
  gp_Pnt p;
  gp_Vec u, v;
  surface.D1(pole.x, pole.y, p, u, v);
  // At a pole one derivative all but vanishes, and that parameter runs around the tip.
  const bool turns_with_u = u.SquareMagnitude() < v.SquareMagnitude();
  Vec3 normal;
  double most = -1;
  for (int i = 0; i <= 16; ++i) {
    Vec2 uv = first + (last - first) * (i / 16.);
    (turns_with_u ? uv.y : uv.x) = turns_with_u ? pole.y : pole.x;
    // Moves a little towards the middle of the range, off the pole: with 0 to 10 and the pole at
    // 0, to 0.0005.
    const Vec3 beside = NormalAt(uv * 0.9999 + (first + last) * 0.00005);  // there it is fine
    if (const double looks = std::abs(Dot(beside, direction)); looks > most) most = looks, normal = beside;
  }
  return normal;
}

ExactFaces::ExactFaces(std::vector<TopoDS_Face> faces, std::vector<UvMap> from_host)
    : faces_(std::move(faces)),
      from_host_(std::move(from_host)),
      surfaces_(faces_.size()),
      projectors_(faces_.size()) {}

const TopoDS_Edge& ExactFaces::EdgeAt(uint32_t position) const { return TopoDS::Edge(edges_(int(position) + 1)); }

const BRepAdaptor_Surface& ExactFaces::SurfaceOf(uint32_t face) {
  // False leaves the adaptor the range of the whole surface, not that of the face.
  if (!surfaces_[face]) surfaces_[face] = std::make_unique<BRepAdaptor_Surface>(faces_[face], false);
  return *surfaces_[face];
}

FaceProjector& ExactFaces::ProjectorOf(uint32_t face) {
  if (!projectors_[face]) projectors_[face] = std::make_unique<FaceProjector>(faces_[face]);
  return *projectors_[face];
}

}  // namespace kvn::kernel
