#include "kernel/formats/parasolid/contact.h"

#include <GeomAPI_ProjectPointOnCurve.hxx>
#include <Precision.hxx>
#include <algorithm>
#include <cmath>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel {

// Splines go on behind their ends, as far as others need them there.
void SurfaceContact::LookBeyond(const gp_XYZ& near, gp_Pnt2d& foot) {
  if (surface_.type != GeomAbs_BSplineSurface) return;
  bool is_at_end = false;
  for (int k = 0; k < 2; ++k) {
    const double at = foot.Coord(k + 1), little = 1e-9 * (surface_.high[k] - surface_.low[k]);
    is_at_end |= surface_.period[k] == 0 && (at < surface_.low[k] + little || at > surface_.high[k] - little);
  }
  if (!is_at_end) return;
  double range[2];
  for (int k = 0; k < 2; ++k) {
    range[k] = surface_.period[k] == 0 ? (surface_.high[k] - surface_.low[k]) / 4 : 0;
    surface_.low[k] -= range[k], surface_.high[k] += range[k];
  }
  foot = surface_.Foot(near, &foot);
  for (int k = 0; k < 2; ++k) surface_.low[k] += range[k], surface_.high[k] -= range[k];
}

Contact::Place SurfaceContact::At(const gp_XYZ& near) {
  gp_Pnt2d foot = surface_.Foot(near, last_ ? &*last_ : nullptr);
  LookBeyond(near, foot);
  last_ = foot;
  gp_Pnt point;
  gp_Vec u, v;
  surface_.adaptor.D1(foot.X(), foot.Y(), point, u, v);
  gp_XYZ normal = u.XYZ().Crossed(v.XYZ());
  const double length = normal.Modulus();
  if (!(length > 1e-12 * u.Magnitude() * v.Magnitude())) throw Unreadable{"surface without normal"};
  normal /= is_flipped_ ? -length : length;
  return {point.XYZ(), normal};
}

Contact::Place OffsetContact::At(const gp_XYZ& near) {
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
    if (!(slope > 0.1 * first.SquareMagnitude())) return {};  // it may be the farthest place
    double next = t + off.Dot(first) / slope;
    if (!curve_->IsPeriodic()) next = std::clamp(next, low, high);
    const double moved = std::abs(next - t) * first.Magnitude();
    t = next;
    if (moved >= kSettled) continue;
    const double distance = off.Magnitude();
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
    if (std::abs(volume) < kTouching * plane_normal.Modulus()) return {};
    // Where the tangent planes of both meet the plane.
    const gp_XYZ next = (q.normal.Crossed(plane_normal) * p.normal.Dot(p.point) +
                         plane_normal.Crossed(p.normal) * q.normal.Dot(q.point) + along * plane_normal.Dot(near)) /
                        volume;
    const double moved = (next - at).Modulus();
    at = next;
    if (moved < kSettled) return Meeting{at, along / (volume > 0 ? along.Modulus() : -along.Modulus())};
  }
  return {};
}

}  // namespace kvn::kernel
