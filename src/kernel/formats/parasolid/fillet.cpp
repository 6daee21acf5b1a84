/*
 * Builds the surface swept by a ball that rolls along a spine and touches two supports. CentreAt
 * gives the centre, TouchAt the directions to both supports, and ArcAt the arc between them.
 * Surface picks the stretch of spine beside the border, settles which way the arcs turn, and skins
 * arcs along it; where the supports fail, it uses an angular window round the spine instead. The
 * foot on the spine and the supports remember their last places, so Surface restarts them before
 * it begins.
 */
#include "kernel/formats/parasolid/fillet.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::parasolid {
namespace {

constexpr double kPi = std::numbers::pi;

gp_XYZ Unit(const gp_XYZ& vector) {
  const double length = vector.Modulus();
  if (!(length > 1e-12)) throw Unreadable{"fillet without direction"};
  return vector / length;
}

// What is left of a vector without its part along a direction; `along` must have unit length.
gp_XYZ Across(const gp_XYZ& vector, const gp_XYZ& along) { return vector - along * vector.Dot(along); }

}  // namespace

CurvePlace Fillet::CentreAt(double along) const {
  gp_Pnt centre;
  gp_Vec speed;
  spine_->D1(along, centre, speed);
  const CurvePlace place{along, centre.XYZ(), speed.XYZ()};
  return onto_spine_ ? onto_spine_(place) : place;
}

gp_XYZ Fillet::TouchedNear(int support, const gp_XYZ& near) {
  return supports_[support]->At(CentreAt(foot_.At(near)).point).point;
}

CurvePlace Fillet::BorderNear(int support, const CurvePlace& guess) {
  // The direction of the border comes from touching points a ten-thousandth of the spine before
  // and behind. At the end of an open spine one of the two falls together with t, and the
  // difference is one-sided.
  const double t = foot_.At(guess.point), step = 1e-4 * (spine_->LastParameter() - spine_->FirstParameter());
  const bool is_open = !spine_->IsPeriodic();
  const double before = is_open ? std::max(t - step, spine_->FirstParameter()) : t - step;
  const double after = is_open ? std::min(t + step, spine_->LastParameter()) : t + step;
  const auto at = [&](double place) { return supports_[support]->At(CentreAt(place).point).point; };
  const gp_XYZ point = at(t);
  gp_XYZ way = at(after) - at(before);
  const double length = way.Modulus();
  // The touching point stands still here, as at a corner, so the guess has to lend its speed.
  if (!(length > 1e-12)) return {guess.parameter, point, guess.speed};
  // Turned to run with the guess, whose speed also gives the length, so that the parameters keep
  // their meaning.
  way /= way.Dot(guess.speed) < 0 ? -length : length;
  // The ball may touch a little before or behind the guess: the curve passes beside it all the same.
  return {guess.parameter, point + way * way.Dot(guess.point - point), way * guess.speed.Modulus()};
}

Fillet::Touch Fillet::TouchAt(double along) {
  const CurvePlace centre = CentreAt(along);
  Touch touch{centre.point, Unit(centre.speed), {}};
  for (int i = 0; i < 2; ++i) {
    const gp_XYZ way = supports_[i]->At(centre.point).point - centre.point;
    // A support must lie within a hundredth of the radius: for a radius of 5, between 4.95 and
    // 5.05 from the centre.
    if (std::abs(way.Modulus() - radius_) > 0.01 * radius_) throw Unreadable{"a ball doesn't touch its surface"};
    touch.ends[i] = Unit(Across(way, touch.tangent));
  }
  return touch;
}

// Where the arcs are widest they show it best.
void Fillet::FindTurn(Interval along) {
  constexpr int kStations = 16;
  double clearest = 0;
  turn_ = 1;
  for (int i = 0; i <= kStations; ++i) try {
      const Touch touch = TouchAt(along.min + along.Length() * i / kStations);
      // The sine of the angle from the first end to the second, signed about the tangent. It is
      // near 0 for very short arcs and half circles, where the sign says little, so the largest
      // one decides.
      const double turn = touch.tangent.Dot(touch.ends[0].Crossed(touch.ends[1]));
      if (std::abs(turn) > clearest) clearest = std::abs(turn), turn_ = turn < 0 ? -1 : 1;
    } catch (const Unreadable&) {
      // Another place will tell.
    }
}

MovedArc Fillet::ArcAt(double along) {
  if (turn_ == 0) FindTurn({spine_->FirstParameter(), spine_->LastParameter()});
  const Touch touch = TouchAt(along);
  const gp_XYZ side = touch.tangent.Crossed(touch.ends[0]) * turn_;
  double angle = std::atan2(touch.ends[1].Dot(side), touch.ends[1].Dot(touch.ends[0]));
  // Arcs of more than half a circle come out negative: -2.5 becomes 3.78. Slightly negative angles
  // are taken for arcs that have shrunk to nothing and end as 0 below.
  if (angle < -0.5) angle += 2 * kPi;
  return {touch.centre, touch.ends[0] * radius_, side * radius_, 0, std::max(angle, 0.)};
}

gp_XYZ Fillet::At(double along, double share) {
  const MovedArc arc = ArcAt(along);
  return arc.center + arc.start * std::cos(share * arc.angle) + arc.side * std::sin(share * arc.angle);
}

// The part of the spine next to the border.
Interval Fillet::Reach(const std::vector<gp_XYZ>& border) {
  const Interval whole{spine_->FirstParameter(), spine_->LastParameter()};
  if (border.empty()) return whole;
  std::vector<double> feet;
  // The last place may belong to an earlier border, so the first point searches the whole spine.
  foot_.Restart();
  for (const gp_XYZ& point : border) feet.push_back(foot_.At(point));
  const double period = spine_->IsPeriodic() ? spine_->Period() : 0;
  if (period > 0)
    for (double& foot : feet) foot -= period * std::floor((foot - whole.min) / period);
  std::ranges::sort(feet);
  Interval reach{feet.front(), feet.back()};
  if (period > 0) {  // all but the longest part without a point
    // The gap across the seam comes first. With a period of 10 and feet at 1, 2 and 9 it is 2, but
    // the gap from 2 to 9 is 7, so the reach becomes 9 to 12, across the seam.
    double gap = feet.front() + period - feet.back();
    for (size_t i = 1; i < feet.size(); ++i)
      if (feet[i] - feet[i - 1] > gap) gap = feet[i] - feet[i - 1], reach = {feet[i], feet[i - 1] + period};
    if (gap < 0.2 * period) return whole;
  }
  const double more = 0.02 * reach.Length() + 0.01 * radius_;
  reach = {reach.min - more, reach.max + more};
  if (period == 0) reach = {std::max(reach.min, whole.min), std::min(reach.max, whole.max)};
  if (!(reach.Length() > 0)) throw Unreadable{"fillet without length"};
  return reach;
}

Fillet::Window Fillet::WindowOf(const std::vector<gp_XYZ>& border, Interval along) {
  constexpr int kStations = 32;
  std::vector<gp_XYZ> tangents;
  gp_XYZ bend, outwards;
  for (int i = 0; i <= kStations; ++i) {
    tangents.push_back(Unit(CentreAt(along.min + along.Length() * i / kStations).speed));
    // Sums up the axis about which the spine turns. For a flat spine that bends one way this is
    // the normal of its plane, which lies across every tangent.
    if (i > 0) bend += tangents[i - 1].Crossed(tangents[i]);
  }
  std::vector<double> feet;
  for (const gp_XYZ& point : border) {
    feet.push_back(foot_.At(point));
    outwards += point - spine_->Value(feet.back()).XYZ();
  }
  // Angles begin at a direction that lies across the spine everywhere.
  constexpr double kClearly = 0.1;
  Window window{{}, 0, 2 * kPi};
  double best = kClearly;
  for (const gp_XYZ& start : {outwards, bend, gp_XYZ(1, 0, 0), gp_XYZ(0, 1, 0), gp_XYZ(0, 0, 1)}) {
    if (!(start.Modulus() > 1e-9)) continue;
    double least = 1;
    for (const gp_XYZ& tangent : tangents) least = std::min(least, Across(start.Normalized(), tangent).Modulus());
    // A later direction has to be clearly better: if the first scores 0.5, the next needs more
    // than 0.6. The score is the worst along the stretch, as one tangent parallel to the start
    // would leave the angles without a beginning.
    if (least > best + kClearly) best = least, window.start = start.Normalized();
  }
  if (best == kClearly) throw Unreadable{"fillet round all corners"};
  std::vector<double> angles;
  double cosines = 0, sines = 0;
  for (size_t i = 0; i < border.size(); ++i) {
    gp_Pnt centre;
    gp_Vec speed;
    spine_->D1(feet[i], centre, speed);
    const gp_XYZ tangent = Unit(speed.XYZ()), out = border[i] - centre.XYZ();
    const gp_XYZ start = Unit(Across(window.start, tangent));
    angles.push_back(std::atan2(out.Dot(tangent.Crossed(start)) * turn_, out.Dot(start)));
    cosines += std::cos(angles.back()), sines += std::sin(angles.back());
  }
  if (angles.empty()) return window;
  // A mean of directions, so angles on both sides of the seam stay together: 3 and -3 have pi as
  // their middle and lie 0.14 to either side of it.
  const double middle = std::atan2(sines, cosines);
  double low = 0, high = 0;
  for (const double angle : angles) {
    const double off = std::remainder(angle - middle, 2 * kPi);
    low = std::min(low, off), high = std::max(high, off);
  }
  const double more = 0.05 + 0.05 * (high - low);
  // A window that would be nearly a full circle is left as the full one.
  if (high - low + 2 * more < 1.8 * kPi) window = {window.start, middle + low - more, high - low + 2 * more};
  return window;
}

MovedArc Fillet::SectionAt(double along, const Window* window) {
  if (window) {
    const CurvePlace centre = CentreAt(along);
    const gp_XYZ tangent = Unit(centre.speed), start = Unit(Across(window->start, tangent));
    return {centre.point, start * radius_, tangent.Crossed(start) * (turn_ * radius_), window->first, window->angle};
  }
  constexpr double kBeyond = 0.05;  // edges may lie a little outside
  const MovedArc arc = ArcAt(along);
  // The last value is the extent, not the end: an arc of 1.5 runs from -0.05 to 1.55.
  return {arc.center, arc.start, arc.side, -kBeyond, arc.angle + 2 * kBeyond};
}

Handle(Geom_Surface) Fillet::Surface(const std::vector<gp_XYZ>& border, double tolerance) {
  constexpr int kStations = 16;
  constexpr double kWidest = 1.8;  // piece of an arc
  const Interval along = Reach(border);
  supports_[0]->Restart(), supports_[1]->Restart();
  FindTurn(along);
  try {
    double widest = 0;
    for (int i = 0; i <= kStations; ++i)
      widest = std::max(widest, ArcAt(along.min + along.Length() * i / kStations).angle);
    // All sections get the same number of pieces, taken from the widest station with a fifth to
    // spare: 1 gives one piece, 2.5 gives two.
    return Skin(along, 1 + static_cast<int>(1.2 * widest / kWidest), nullptr, tolerance);
  } catch (const Unreadable&) {
    // The ball leaves a support somewhere. The face lies on the pipe round the spine all the same.
    const Window window = WindowOf(border, along);
    // These sections need the spine and the turn but no supports. A full circle gets four pieces.
    return Skin(along, 1 + static_cast<int>(window.angle / kWidest), &window, tolerance);
  }
}

Handle(Geom_Surface) Fillet::Skin(Interval along, int pieces, const Window* window, double tolerance) {
  constexpr int kFirst = 8;
  std::vector<double> places;
  for (int i = 0; i <= kFirst; ++i) places.push_back(along.min + along.Length() * i / kFirst);
  return SurfaceOfArcs([&](double at) { return SectionAt(at, window); }, places, pieces, tolerance);
}

}  // namespace kvn::kernel::parasolid
