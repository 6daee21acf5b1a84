/*
 * Gives faces another surface, or curves in the parameters of the one they have. Whenever the
 * parameters change, the uv curves and the domain of the face must change with them, so the new
 * curves are worked out while the old surface is still in place and set afterwards. Mapping a
 * curve means mapping its control points, which is exact because the maps are linear.
 */
#include "kernel/topology/face_surface.h"

#include <algorithm>
#include <cmath>

#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/body_shape.h"
#include "kernel/topology/lifted_curve.h"
#include "kernel/topology/outline.h"

namespace kvn::kernel {
namespace {

using UvCurves = std::vector<std::pair<CoEdge*, Ref<CurveNurbs>>>;

// Those that there are, in other parameters.
UvCurves MappedCurves(const Face& face, const UvMap& map) {
  UvCurves curves;
  for (const auto& loop : face.loops()) {
    for (const auto& coedge : loop->coedges()) {
      if (!coedge->uv_curve()) continue;
      // Works on NURBS copies, so the face stays untouched until the caller sets them.
      curves.emplace_back(coedge.get(), ToNurbs(*coedge->uv_curve(), 1e-6, true));
      for (Vec3& point : curves.back().second->control_points) {
        const Vec2 uv = map(Vec2{point.x, point.y});
        point = {uv.x, uv.y, 0};
      }
    }
  }
  return curves;
}

// Whether the face is the whole of its surface, its borders those of the domain: so it is with spheres and tori, where
// seams and poles couldn't be found again.
bool CoversSurface(const Face& face) {
  const Domain domain = face.surface()->domain();
  const auto is_end = [](Interval range, double t) {
    return std::min(std::abs(t - range.min), std::abs(t - range.max)) < 1e-6 * range.Length();
  };
  // A face without loops passes, one with a coedge that lacks its uv curve doesn't.
  return std::ranges::all_of(face.loops(), [&](const auto& loop) {
    return std::ranges::all_of(loop->coedges(), [&](const auto& coedge) {
      const Curve* const curve = coedge->uv_curve();
      if (!curve) return false;
      const Interval range = curve->interval();
      const auto lies_on_border = [&](double share) {
        const Vec3 uv = curve->Point(range.min + share * range.Length());
        return is_end(domain.u, uv.x) || is_end(domain.v, uv.y);
      };
      // Two points within the curve are tried and not its ends, as a curve straight across the
      // face has its ends on the border too.
      return lies_on_border(0.3) && lies_on_border(0.6);
    });
  });
}

// From the domain of one surface to that of another which covers the same place, border to border.
UvMap BorderMap(const Surface& from, const Surface& to) {
  const auto between = [](Interval a, Interval b, bool flips) {
    const double scale = b.Length() / a.Length();
    // From 0..2 to 10..14 the scale is 2: plainly t becomes 2t + 10, flipped -2t + 14, so that 0
    // goes to 14 and 2 to 10.
    return flips ? ParameterMap{-scale, b.max + scale * a.min} : ParameterMap{scale, b.min - scale * a.min};
  };
  const auto &a = from.domain(), &b = to.domain();
  UvMap best;
  double nearest = INFINITY;
  // The bits of the variant are the choices: 1 flips the first parameter, 2 the second, 4 swaps
  // them. The nearest of the eight wins.
  for (int variant = 0; variant < 8; ++variant) {
    const bool swap = variant & 4;
    const UvMap map{between(a.u, swap ? b.v : b.u, variant & 1), between(a.v, swap ? b.u : b.v, variant & 2), swap};
    double distance = 0;
    // The places are off the middle and uneven, because a flip would leave the middle where it is
    // and go unnoticed.
    for (const Vec2 share : {Vec2{0.3, 0.2}, Vec2{0.8, 0.4}}) {
      const Vec2 uv{a.u.min + share.x * a.u.Length(), a.v.min + share.y * a.v.Length()};
      distance += Distance(from.Point(uv), to.Point(map(uv)));
    }
    if (distance < nearest) nearest = distance, best = map;
  }
  return best;
}

}  // namespace

bool ReplaceSurface(Face& face, Surface& surface, double tolerance) try {
  // LiftCurves gets the face while it still has its uv curves and its old surface.
  LiftCurves(face, tolerance);
  const bool is_whole = CoversSurface(face);
  const UvCurves curves = is_whole ? MappedCurves(face, BorderMap(*face.surface(), surface)) : UvCurves();
  // All uv curves go, as they belong to the old parameters; only a face that covers its surface
  // gets mapped ones back.
  for (const auto& loop : face.loops())
    for (const auto& coedge : loop->coedges()) coedge->SetUvCurve(nullptr);
  for (const auto& [coedge, curve] : curves) coedge->SetUvCurve(curve.get());
  face.SetSurface(&surface);
  if (!face.domain().IsEmpty()) BodyShape::SetDomain(face, surface.domain());
  return true;
} catch (const GeometryError&) {
  return false;
}

void GiveUvCurves(Face& plane, double tolerance) {
  for (const auto& loop : plane.loops()) {
    for (const auto& coedge : loop->coedges()) {
      const Edge& edge = *coedge->edge();
      // Left alone are coedges that have a uv curve, whose edge has no curve, or whose two senses
      // differ: the new curve runs like the edge and would need equal senses.
      if (coedge->uv_curve() || !edge.curve() || coedge->uv_sense() != coedge->sense()) continue;
      const Ref<Curve> part(edge.curve()->Clone());
      if (!edge.interval().IsEmpty()) part->Trim(edge.interval());
      const Ref<CurveNurbs> flat = ToNurbs(*part, tolerance, true);
      for (Vec3& point : flat->control_points) {
        const Vec2 uv = OnPlane(*plane.surface(), point);
        point = {uv.x, uv.y, 0};
      }
      flat->is_2d = true;
      coedge->SetUvCurve(flat.get());
    }
  }
}

void ReplaceSurfaceByUnitForm(Face& face, const SurfaceNurbs& surface) {
  const Ref<SurfaceNurbs> unit(static_cast<SurfaceNurbs*>(surface.Clone()));
  // Brings the valid range of the knots, from knots[degree] to its counterpart at the end, to 0..1
  // and returns the map that does so. With degree 2 and knots 2 2 2 4 6 6 6, first is 2 and length
  // 4; the 4 becomes 0.5, as 0.25 * 4 - 0.5 does.
  const auto to_unit = [](std::vector<double>& knots, int degree) {
    const double first = knots[degree], length = knots[knots.size() - degree - 1] - first;
    for (double& knot : knots) knot = (knot - first) / length;
    return ParameterMap{1 / length, -first / length};
  };
  const UvMap map{to_unit(unit->u_knots, unit->u_degree), to_unit(unit->v_knots, unit->v_degree)};
  unit->TrimToDefinition();
  // Restores the trimming of the given surface, now in the new parameters.
  unit->Trim(map(surface.domain()));

  const UvCurves curves = MappedCurves(face, map);
  for (const auto& [coedge, curve] : curves) coedge->SetUvCurve(curve.get());
  face.SetSurface(unit.get());
  if (!face.domain().IsEmpty()) BodyShape::SetDomain(face, map(face.domain()));
}

}  // namespace kvn::kernel
