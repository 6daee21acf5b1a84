#include "kernel/engines/surface_foot.h"

#include "base/angles.h"

namespace kvn::kernel {
namespace {

// Null at a pole.
Vec3 NormalOf(const gp_Vec& u, const gp_Vec& v) {
  const gp_Vec normal = u.Crossed(v);
  const bool is_pole = normal.Magnitude() < 1e-9 * (u.SquareMagnitude() + v.SquareMagnitude());
  return is_pole ? Vec3() : ToVec(normal.XYZ());
}

double Near(double angle, double guess) { return angle + kTurn * std::round((guess - angle) / kTurn); }

}  // namespace

FootFinder::FootFinder(const TopoDS_Face& face) : surface_(face, false), type_(surface_.GetType()) {
  gp_Ax3 frame;
  switch (type_) {
    case GeomAbs_Plane:
      frame = surface_.Plane().Position();
      break;
    case GeomAbs_Cylinder:
      frame = surface_.Cylinder().Position(), radius_ = surface_.Cylinder().Radius();
      break;
    case GeomAbs_Sphere:
      frame = surface_.Sphere().Position(), minor_ = surface_.Sphere().Radius();
      break;
    case GeomAbs_Torus:
      frame = surface_.Torus().Position();
      radius_ = surface_.Torus().MajorRadius(), minor_ = surface_.Torus().MinorRadius();
      if (!(radius_ > minor_)) type_ = GeomAbs_OtherSurface;  // it goes through itself
      break;
    case GeomAbs_Cone: {
      const gp_Cone cone = surface_.Cone();
      frame = cone.Position(), radius_ = cone.RefRadius();
      sine_ = std::sin(cone.SemiAngle()), cosine_ = std::cos(cone.SemiAngle());
      const BRepAdaptor_Surface part(face, true);
      side_ = 2 * radius_ + (part.FirstVParameter() + part.LastVParameter()) * sine_ < 0 ? -1 : 1;
      break;
    }
    default:
      type_ = GeomAbs_OtherSurface;
  }
  domain_ = {{surface_.FirstUParameter(), surface_.LastUParameter()},
             {surface_.FirstVParameter(), surface_.LastVParameter()}};
  if (surface_.IsUClosed() && !surface_.IsUPeriodic()) turn_.x = domain_.u.Length();
  if (surface_.IsVClosed() && !surface_.IsVPeriodic()) turn_.y = domain_.v.Length();
  origin_ = ToVec(frame.Location().XYZ()), z_ = ToVec(frame.Direction().XYZ());
  x_ = ToVec(frame.XDirection().XYZ()), y_ = ToVec(frame.YDirection().XYZ());
  if (!frame.Direct()) hand_ = -1;
}

FootFinder::Foot FootFinder::Find(Vec3 p, Vec2 guess) const {
  if (type_ == GeomAbs_OtherSurface) return FindDownhill(p, guess);
  if (type_ != GeomAbs_Plane) return FindTurned(p, guess);
  const Vec2 uv{Dot(p - origin_, x_), Dot(p - origin_, y_)};
  return {uv, origin_ + x_ * uv.x + y_ * uv.y, z_ * hand_};
}

// In the half-plane through the axis and the point.
FootFinder::Foot FootFinder::FindTurned(Vec3 p, Vec2 guess) const {
  const Vec3 d = p - origin_;
  const double a = Dot(d, x_) * side_, b = Dot(d, y_) * side_, height = Dot(d, z_), radius = std::hypot(a, b);
  const bool on_axis = !(radius > 1e-10 + 1e-12 * (Length(p) + std::abs(height)));  // more than rounding
  const double u = on_axis ? guess.x : Near(std::atan2(b, a), guess.x);
  const Vec3 out = on_axis ? x_ * std::cos(u) + y_ * std::sin(u) : (x_ * a + y_ * b) * (1 / radius);
  if (type_ == GeomAbs_Cylinder) return {{u, height}, origin_ + out * radius_ + z_ * height, out * hand_};
  if (type_ == GeomAbs_Cone) {
    const double v = (radius * side_ - radius_) * sine_ + height * cosine_;
    return {{u, v},
            origin_ + out * (radius_ + v * sine_) + z_ * (v * cosine_),
            (out * cosine_ - z_ * sine_) * (hand_ * side_)};
  }
  const Vec3 center = origin_ + out * radius_;
  const double across = radius - radius_, away = std::hypot(across, height);
  const bool in_center = !(away > 1e-12 * minor_);
  const double v = in_center ? guess.y : std::atan2(height, across);
  const Vec3 normal = in_center ? out * std::cos(v) + z_ * std::sin(v) : (out * across + z_ * height) * (1 / away);
  return {{u, radius_ > 0 ? Near(v, guess.y) : v}, center + normal * minor_, normal * hand_};
}

Vec2 FootFinder::BackInside(Vec2 uv) const {
  const auto back = [](double t, Interval range, double turn, bool is_periodic) {
    if (is_periodic) return t;
    return turn > 0 ? Wrapped(t, range.min, turn) : std::clamp(t, range.min, range.max);
  };
  return {back(uv.x, domain_.u, turn_.x, surface_.IsUPeriodic()),
          back(uv.y, domain_.v, turn_.y, surface_.IsVPeriodic())};
}

// Newton, never farther away, and never off the surface: beyond its ends a spline may fold, and nothing leads back.
FootFinder::Foot FootFinder::FindDownhill(Vec3 p, Vec2 uv) const {
  const auto is_end = [](double t, Interval range, double slope) {
    return (t <= range.min && slope > 0) || (t >= range.max && slope < 0);
  };
  const bool has_ends[2] = {turn_.x == 0 && !surface_.IsUPeriodic(), turn_.y == 0 && !surface_.IsVPeriodic()};
  gp_Pnt q;
  gp_Vec u, v, uu, vv, mixed;
  uv = BackInside(uv);
  Vec2 from = uv;
  double least = std::numeric_limits<double>::max();
  const auto go_to = [&](Vec2 next) {
    uv = BackInside(next);
    if (turn_.x > 0) from.x += uv.x - next.x;
    if (turn_.y > 0) from.y += uv.y - next.y;
  };
  for (int i = 0; i < 50; ++i) {
    quick_.D2(uv.x, uv.y, q, u, v, uu, vv, mixed);
    const gp_Vec r(ToPnt(p), q);
    if (r * r > least * (1 + 1e-12) + 1e-20) {
      go_to((uv + from) * 0.5);
      continue;
    }
    least = r * r, from = uv;
    const double gu = r * u, gv = r * v;
    const double flat_u = u * u, flat_v = v * v, share = i < 8 ? 0.1 : 1e-3;
    double a = flat_u + r * uu, b = u * v + r * mixed, d = flat_v + r * vv;
    // Where the distance hardly bends, or bends down, no minimum is near yet: there the surface tells the step.
    if (!(a > share * flat_u && d > share * flat_v && a * d - b * b > 0.1 * share * flat_u * flat_v))
      a = std::max(a, flat_u), b = u * v, d = std::max(d, flat_v);
    const double det = a * d - b * b;
    const bool u_ends = has_ends[0] && is_end(uv.x, domain_.u, gu), v_ends = has_ends[1] && is_end(uv.y, domain_.v, gv);
    Vec2 step{u_ends || !(a > 0) ? 0 : -gu / a, v_ends || !(d > 0) ? 0 : -gv / d};
    if (!u_ends && !v_ends && det > 1e-14 * a * d) step = {(b * gv - d * gu) / det, (b * gu - a * gv) / det};
    // Where one of them comes to an end, the other makes the best of it.
    const Vec2 next = BackInside(uv + step);
    if (has_ends[0] && next.x != uv.x + step.x) step = {next.x - uv.x, d > 0 ? -(gv + b * (next.x - uv.x)) / d : 0};
    else if (has_ends[1] && next.y != uv.y + step.y)
      step = {a > 0 ? -(gu + b * (next.y - uv.y)) / a : 0, next.y - uv.y};
    if (step.x * step.x * a + step.y * step.y * d < 1e-16) {  // no need to evaluate it there
      const gp_Vec way = u * step.x + v * step.y;
      return {uv + step, ToVec(q.XYZ() + way.XYZ()), NormalOf(u, v), u_ends || v_ends};
    }
    go_to(uv + step);
  }
  quick_.D1(from.x, from.y, q, u, v);
  return {from, ToVec(q.XYZ()), NormalOf(u, v)};
}

}  // namespace kvn::kernel
