/*
 * Finds the place of a surface or curve nearest to a point, with the unit normal there, by Newton
 * steps from the place found last. Surfaces, offsets of them and pipes answer through the same At,
 * so that MeetingNear can bring any two of them together in a plane. Each search keeps its last
 * place as a start, so results depend on the order of calls until Restart drops it. Splines and
 * offset surfaces without a usable last place begin from a grid of sampled nodes.
 */
#include "kernel/formats/parasolid/contact.h"

#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Precision.hxx>
#include <algorithm>
#include <cmath>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::parasolid {

// Splines go on behind their ends, as far as others need them there. Far from the surface its curvature counts, which
// FlatSurface leaves out.
std::optional<gp_Pnt2d> SurfaceContact::Newton(const gp_XYZ& near, const gp_Pnt2d& start, double beyond) const {
  constexpr int kSteps = 30;
  constexpr double kSettled = 1e-9;
  double x[2] = {start.X(), start.Y()};
  for (int i = 0; i < kSteps; ++i) {
    gp_Pnt q;
    gp_Vec u, v, uu, vv, uv;
    surface_.adaptor.D2(x[0], x[1], q, u, v, uu, vv, uv);
    const gp_Vec off(q, near);
    // Half the second derivatives of the squared distance. On a circle of radius 10 with its angle
    // as parameter, u.u is 100; a point 5 outside gives a = 150, while the centre gives a = 0,
    // where no place is nearer than another.
    const double a = u.Dot(u) - off.Dot(uu), b = u.Dot(v) - off.Dot(uv), c = v.Dot(v) - off.Dot(vv);
    const double determinant = a * c - b * b, along_u = off.Dot(u), along_v = off.Dot(v);
    if (!(determinant > 1e-9 * u.Dot(u) * v.Dot(v)) || !(a > 0))
      return {};  // no place that is nearer than those around
    const double step[2] = {(along_u * c - along_v * b) / determinant, (along_v * a - along_u * b) / determinant};
    double moved = 0;
    for (int k = 0; k < 2; ++k) {
      // A step covers at most a quarter of the range, so a poor start can't throw the search far
      // off. Without a period the place also stays near the range: 0 to 8 with `beyond` 0.25
      // allows -2 to 10.
      const double range = surface_.high[k] - surface_.low[k], old = x[k];
      x[k] += std::clamp(step[k], -range / 4, range / 4);
      if (surface_.period[k] == 0)
        x[k] = std::clamp(x[k], surface_.low[k] - beyond * range, surface_.high[k] + beyond * range);
      // Measured in space rather than in parameters, and after clamping: a place held at the limit
      // counts as settled too.
      moved += std::abs(x[k] - old) * (k == 0 ? u : v).Magnitude();
    }
    if (moved < kSettled) return gp_Pnt2d(x[0], x[1]);
  }
  return {};
}

void SurfaceContact::MakeGrid() {
  const bool is_spline = surface_.type == GeomAbs_BSplineSurface;
  constexpr int kUsual = 60;
  // Threads have a knot or more for each of their many turns, and few across.
  const auto nodes = [&](int knots, int across) {
    const int most = across <= 8 ? 4000 : std::max(kUsual, 4000 / across);
    return is_spline ? std::clamp(2 * knots, 8, most) : 20;
  };
  const int u_knots = is_spline ? surface_.adaptor.NbUKnots() : 0,
            v_knots = is_spline ? surface_.adaptor.NbVKnots() : 0;
  // The finer one direction is, the fewer nodes the other may have, though 60 are allowed in any
  // case. A spline with 300 knots in u and 10 in v asks for 200 columns and 20 rows.
  const int columns = nodes(u_knots, std::min(nodes(v_knots, 0), kUsual)), rows = nodes(v_knots, columns);
  const std::vector<double> vs = surface_.Steps(1, rows);
  rows_ = vs.size();
  for (const double u : surface_.Steps(0, columns))
    for (const double v : vs) grid_.push_back({surface_.adaptor.Value(u, v), {u, v}});
  for (const auto& [point, at] : grid_) size_ = std::max(size_, point.Distance(grid_.front().first));
}

// The nodes that are nearer than those around them, the nearest first: a thread has one on each turn, and the nearest may
// belong to the next.
std::vector<size_t> SurfaceContact::StartsFor(const gp_Pnt& near) const {
  constexpr size_t kMost = 4;
  std::vector<double> distances;
  for (const auto& [point, at] : grid_) distances.push_back(point.SquareDistance(near));
  std::vector<size_t> starts;
  for (size_t i = 0; i < grid_.size(); ++i) {
    // Nodes lie column by column. With 20 rows, node 45 is row 5 of column 2; its neighbours are
    // 44 and 46 along v, 25 and 65 along u. Equal distances count as nearer, so two nodes that tie
    // are both kept.
    const bool is_first = i % rows_ == 0, is_last = i % rows_ + 1 == rows_;
    if ((is_first || distances[i - 1] >= distances[i]) && (is_last || distances[i + 1] >= distances[i]) &&
        (i < rows_ || distances[i - rows_] >= distances[i]) &&
        (i + rows_ >= grid_.size() || distances[i + rows_] >= distances[i]))
      starts.push_back(i);
  }
  const size_t count = std::min(kMost, starts.size());
  std::ranges::partial_sort(starts, starts.begin() + count, {}, [&](size_t i) { return distances[i]; });
  starts.resize(count);
  return starts;
}

gp_Pnt2d SurfaceContact::FootOf(const gp_XYZ& near) {
  constexpr double kBeyond = 0.25, kSame = 1e-12;
  if (surface_.type != GeomAbs_BSplineSurface && surface_.type != GeomAbs_OffsetSurface)
    return surface_.Foot(near, last_ ? &*last_ : nullptr);
  if (grid_.empty()) MakeGrid();
  // From another place the last one would lead astray.
  if (last_ && (near - last_near_).Modulus() < size_ / 20)
    if (const std::optional<gp_Pnt2d> foot = Newton(near, *last_, kBeyond)) return *foot;
  std::optional<gp_Pnt2d> best;
  double distance = 1e300;
  for (const size_t start : StartsFor(near)) {
    const std::optional<gp_Pnt2d> foot = Newton(near, grid_[start].second, kBeyond);
    if (!foot) continue;
    const double d = surface_.adaptor.Value(foot->X(), foot->Y()).SquareDistance(near);
    if (d < distance) distance = d, best = foot;
    // A squared distance, so this is 1e-6 in length: the point lies on the surface and no other
    // start can do better.
    if (distance < kSame) break;
  }
  if (best) return *best;
  return surface_.Foot(near, nullptr);
}

Contact::Place SurfaceContact::At(const gp_XYZ& near) {
  // Remembered before the normal is checked, so the next search begins here even if this one
  // throws.
  last_ = FootOf(near), last_near_ = near;
  gp_Pnt point;
  gp_Vec u, v;
  surface_.adaptor.D1(last_->X(), last_->Y(), point, u, v);
  gp_XYZ normal = u.XYZ().Crossed(v.XYZ());
  const double length = normal.Modulus();
  // At a pole one derivative vanishes and the cross product gives no direction. The limit is
  // relative to both lengths, so the scale of the parameters doesn't matter.
  if (!(length > 1e-12 * u.Magnitude() * v.Magnitude())) throw Unreadable{"surface without normal"};
  normal /= is_flipped_ ? -length : length;
  return {point.XYZ(), normal};
}

Contact::Place OffsetContact::At(const gp_XYZ& near) {
  // An offset has the normal of its base, so the foot on the base leads straight to the place
  // here.
  const Place base = base_.At(near);
  return {base.point + base.normal * distance_, base.normal};
}

double CurveFoot::At(const gp_XYZ& near) {
  std::optional<double> foot = last_ ? Newton(near, *last_) : std::nullopt;
  if (!foot) foot = FootOn(curve_, near);
  last_ = foot;
  return *foot;
}

std::optional<double> CurveFoot::Newton(const gp_XYZ& near, double start) const {
  constexpr int kSteps = 20;
  constexpr double kSettled = 1e-9;
  const double low = curve_->FirstParameter(), high = curve_->LastParameter();
  double t = start;
  for (int i = 0; i < kSteps; ++i) {
    gp_Pnt point;
    gp_Vec first, second;
    curve_->D2(t, point, first, second);
    const gp_Vec off(point, near);
    const double slope = first.SquareMagnitude() - off.Dot(second);
    // On a circle of radius 10 a point 8 inside it gives a slope of 20 against 100 and passes; 9.5
    // inside gives 5 and is refused.
    if (!(slope > 0.1 * first.SquareMagnitude())) return {};  // it may be the farthest place
    double next = t + off.Dot(first) / slope;
    if (!curve_->IsPeriodic()) next = std::clamp(next, low, high);
    const double moved = std::abs(next - t) * first.Magnitude();
    t = next;
    if (moved >= kSettled) continue;
    const double distance = off.Magnitude();
    // Another turn of the spine may be a nearest place as well, but at the wrong distance. For a
    // wanted 5, distances between 4.499 and 5.501 pass; else At searches again with FootOn.
    return std::abs(distance - distance_) < 0.1 * distance_ + 1e-3 ? std::optional(t) : std::nullopt;
  }
  return {};
}

Contact::Place PipeContact::At(const gp_XYZ& near) {
  const gp_XYZ centre = spine_.curve()->Value(spine_.At(near)).XYZ();
  gp_XYZ out = near - centre;
  const double distance = out.Modulus();
  if (!(distance > 1e-9)) throw Unreadable{"point on the spine of a fillet"};
  out /= distance;
  return {centre + out * radius_, looks_inwards_ ? out.Reversed() : out};
}

std::optional<Meeting> MeetingNear(Contact& a, Contact& b, const gp_XYZ& near, const gp_XYZ& plane_normal) {
  constexpr int kSteps = 30;
  constexpr double kSettled = 1e-8, kTouching = 1e-5;
  gp_XYZ at = near;
  for (int i = 0; i < kSteps; ++i) {
    const Contact::Place p = a.At(at), q = b.At(at);
    const gp_XYZ along = p.normal.Crossed(q.normal);
    const double volume = along.Dot(plane_normal);
    // Small where the normals are nearly parallel, or where the common curve runs within the plane
    // instead of through it; dividing by it would throw the point far away.
    if (std::abs(volume) < kTouching * plane_normal.Modulus()) return {};
    // Where the tangent planes of both meet the plane.
    const gp_XYZ next = (q.normal.Crossed(plane_normal) * p.normal.Dot(p.point) +
                         plane_normal.Crossed(p.normal) * q.normal.Dot(q.point) + along * plane_normal.Dot(near)) /
                        volume;
    // The plane stays the one through `near`, however far `at` moves. With tangent planes x = 2
    // and y = 3 and the plane z = 5, the next point is (2, 3, 5).
    const double moved = (next - at).Modulus();
    at = next;
    if (moved < kSettled) return Meeting{at, along / (volume > 0 ? along.Modulus() : -along.Modulus())};
  }
  return {};
}

}  // namespace kvn::kernel::parasolid
