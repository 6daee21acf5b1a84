/*
 * Runs a curve through given points while surfaces steer it in between. The constructor puts each
 * point onto the surfaces, keeps the miss as a gap, and then hands out parameters and speeds.
 * AddEnd extends that by points where the surfaces don't help, and At corrects a guess within a
 * span by the gaps at both of its ends. Where a gap is NaN, the guess stands as it is.
 */
#include "kernel/formats/parasolid/traced.h"

#include <Standard_Failure.hxx>
#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::parasolid {

TracedCurve::TracedCurve(std::vector<gp_XYZ> points, TruePlace onto, double start, double rate)
    : onto_(std::move(onto)) {
  const size_t n = points.size();
  if (n < 2) throw Unreadable{"intersection without points"};
  const auto way = [&](size_t i) { return points[i + 1] - points[i]; };
  for (size_t i = 0; i < n; ++i) {
    gp_XYZ along = i == 0 ? way(0) : i + 1 == n ? way(n - 2) : way(i - 1).Normalized() + way(i).Normalized();
    const double reach = std::min(i > 0 ? way(i - 1).Modulus() : 1e300, i + 1 < n ? way(i).Modulus() : 1e300);
    CurvePlace place{0, points[i], along.Normalized()};
    gp_XYZ gap;
    try {
      place = Onto(place, reach / 10);
      gap = points[i] - place.point;
    } catch (const Unreadable&) {
      gap.SetX(std::numeric_limits<double>::quiet_NaN());  // nothing is known around it
    }
    places_.push_back({0, points[i], place.speed}), gaps_.push_back(gap);
  }
  const auto lean = [&](size_t i, size_t chord) {
    return std::max(places_[i].speed.Dot(way(chord)) / (places_[i].speed.Modulus() * way(chord).Modulus()), 0.2);
  };
  for (size_t i = 0; i < n; ++i) {
    places_[i].parameter = i == 0 ? start : places_[i - 1].parameter + rate * way(i - 1).Modulus();
    // Keeps rate times lean equal on both chords of a point, so that the speed doesn't jump there.
    // With rate 1 and leans of 0.5 before and 1 after, the rate becomes 0.5 and the speed 1 / (0.5
    // * 1) = 2.
    if (i > 0 && i + 1 < n) rate *= lean(i, i - 1) / lean(i, i);
    places_[i].speed /= places_[i].speed.Modulus() * rate * lean(i, std::min(i, n - 2));
  }
}

CurvePlace TracedCurve::Onto(const CurvePlace& guess, double farthest) const try {
  const CurvePlace place = onto_(guess);
  // Negated so that a distance of NaN fails too.
  if (!((place.point - guess.point).Modulus() <= farthest)) throw Unreadable{"surfaces far from their intersection"};
  return place;
} catch (const Standard_Failure& failure) {
  throw Unreadable{failure.GetMessageString()};
}

void TracedCurve::AddEnd(const gp_XYZ& point, bool is_first) {
  const CurvePlace next = is_first ? places_.front() : places_.back();
  const double way = (point - next.point).Modulus() / next.speed.Modulus();
  if (!(way > 1e-9)) return;
  const double parameter = is_first ? next.parameter - way : next.parameter + way;
  // The mean of the speeds at both ends is that of the chord: 4 straight on from a speed of 1
  // gives 2 * 4 / 4 - 1 = 1.
  const CurvePlace end{parameter, point, (point - next.point) * (2 / (parameter - next.parameter)) - next.speed};
  gp_XYZ gap;
  gap.SetX(std::numeric_limits<double>::quiet_NaN());
  places_.insert(is_first ? places_.begin() : places_.end(), end);
  gaps_.insert(is_first ? gaps_.begin() : gaps_.end(), gap);
}

CurvePlace TracedCurve::At(const CurvePlace& guess) const {
  // The search leaves out both ends, so parameters beyond them fall in the first or last span.
  const auto after = std::upper_bound(places_.begin() + 1, places_.end() - 1, guess.parameter,
                                      [](double t, const CurvePlace& place) { return t < place.parameter; });
  const size_t i = after - places_.begin() - 1;
  const gp_XYZ &before = gaps_[i], &behind = gaps_[i + 1];
  if (std::isnan(before.X()) || std::isnan(behind.X())) return guess;
  const double length = places_[i + 1].parameter - places_[i].parameter;
  const double share = std::clamp((guess.parameter - places_[i].parameter) / length, 0., 1.);
  const double chord = (places_[i + 1].point - places_[i].point).Modulus();
  // A large gap means that a surface ends there for us: what is farther away doesn't follow.
  const auto pull = [chord](const gp_XYZ& end, double distance) {
    // Small gaps fade evenly along the span. Large ones are gone after a fifth of it; at a tenth,
    // 0.5 * 0.5 = 0.25 is left.
    if (end.Modulus() < 1e-4 * chord) return 1 - distance;
    const double near = std::max(1 - 5 * distance, 0.);
    return near * near;
  };
  const gp_XYZ gap = before * pull(before, share) + behind * pull(behind, 1 - share);
  try {
    // The gap comes off before the surfaces are asked and is added again after.
    CurvePlace place = Onto({guess.parameter, guess.point - gap, guess.speed}, chord / 10);
    place.point += gap;
    return place;
  } catch (const Unreadable&) {
    return guess;
  }
}

}  // namespace kvn::kernel::parasolid
