/*
 * Makes cubic splines through places that carry a parameter, a point and a speed. The first
 * FitCurve halves pieces, asking the caller where the curve really runs, until the cubic between
 * neighbours is close enough; the second estimates speeds from bare points. Both end in
 * SplineThrough, which needs parameters that increase. Chained joins finished splines into one.
 */
#include "kernel/formats/parasolid/fitted.h"

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::parasolid {
namespace {

// Halfway between two places, on the cubic that has both speeds.
CurvePlace Halfway(const CurvePlace& a, const CurvePlace& b) {
  // For parameters 0 and 2, points 0 and 4 and speeds 1 and 3, the middle is 1.5 with speed 2.
  const double length = b.parameter - a.parameter;
  return {(a.parameter + b.parameter) / 2, (a.point + b.point) / 2 + (a.speed - b.speed) * (length / 8),
          (b.point - a.point) * (1.5 / length) - (a.speed + b.speed) / 4};
}

Handle(Geom_BSplineCurve) SplineThrough(const std::vector<CurvePlace>& places) {
  std::vector<gp_Pnt> poles;
  Knots knots;
  for (size_t i = 0; i < places.size(); ++i) {
    const bool is_first = i == 0, is_last = i + 1 == places.size();
    const CurvePlace& place = places[i];
    if (is_first) poles.emplace_back(place.point);
    else poles.emplace_back(place.point - place.speed * ((place.parameter - places[i - 1].parameter) / 3));
    if (is_last) poles.emplace_back(place.point);
    else poles.emplace_back(place.point + place.speed * ((places[i + 1].parameter - place.parameter) / 3));
    // Each place adds two poles, a third of the way into the pieces beside it. Double knots inside
    // keep the speed continuous; three places give 6 poles and multiplicities 4, 2, 4.
    knots.values.push_back(place.parameter), knots.multiplicities.push_back(is_first || is_last ? 4 : 2);
  }
  return MakeCurve(3, poles, {}, knots);
}

}  // namespace

Handle(Geom_BSplineCurve) FitCurve(std::vector<CurvePlace> places, const TruePlace& true_place, double tolerance) {
  constexpr int kMostRounds = 12;
  constexpr size_t kMostPlaces = 20000;
  constexpr double kDone = 0, kUnknown = 1e300;
  if (places.size() < 2) throw Unreadable{"curve without length"};
  std::vector<double> gaps(places.size(), kUnknown);  // of the piece behind a place, before it was halved last
  // When either limit is reached, the curve is made from the places found so far, even if some
  // gaps still exceed the tolerance.
  for (int round = 0; round < kMostRounds && places.size() < kMostPlaces; ++round) {
    std::vector<CurvePlace> finer;
    std::vector<double> finer_gaps;
    bool has_changed = false;
    for (size_t i = 0; i < places.size(); ++i) {
      finer.push_back(places[i]), finer_gaps.push_back(gaps[i]);
      if (i + 1 == places.size() || gaps[i] == kDone) continue;
      const CurvePlace guess = Halfway(places[i], places[i + 1]), real = true_place(guess);
      const double gap = (guess.point - real.point).Modulus();
      const auto is_near = [&](const CurvePlace& end) { return (end.point - real.point).Modulus() < 50 * tolerance; };
      const bool is_short = is_near(places[i]) && is_near(places[i + 1]);
      const bool is_rough = gap < 50 * tolerance && gap > 0.7 * gaps[i];  // halves are no better than the whole
      // A piece also ends when it is short against the tolerance or halving hardly helps. With a
      // tolerance of 0.01, a gap of 0.3 after one of 0.4 stops, being more than 0.28. The real
      // place is then dropped.
      if (gap <= tolerance || is_short || is_rough) {
        finer_gaps.back() = kDone;
      } else {
        // Both halves carry the gap of the whole, to be compared with their own in the next round.
        finer_gaps.back() = gap, has_changed = true;
        finer.push_back(real), finer_gaps.push_back(gap);
      }
    }
    places = std::move(finer), gaps = std::move(finer_gaps);
    if (!has_changed) break;
  }
  return SplineThrough(places);
}

Handle(Geom_BSplineCurve) Chained(const std::vector<Handle(Geom_BSplineCurve)>& parts) {
  if (parts.size() == 1) return parts[0];
  std::vector<gp_Pnt> poles;
  Knots knots;
  for (const Handle(Geom_BSplineCurve)& part : parts) {
    const int degree = part->Degree();
    // Needs parts of one degree, each beginning at the point and knot where the one before ends.
    // The shared pole and knot are taken once, and the joint gets the degree as its multiplicity,
    // so corners survive: two cubics of 4 poles give 7 poles and multiplicities 4, 3, 4.
    for (int i = poles.empty() ? 1 : 2; i <= part->NbPoles(); ++i) poles.push_back(part->Pole(i));
    if (!knots.multiplicities.empty()) knots.multiplicities.back() = degree;
    for (int i = knots.values.empty() ? 1 : 2; i <= part->NbKnots(); ++i)
      knots.values.push_back(part->Knot(i)), knots.multiplicities.push_back(part->Multiplicity(i));
  }
  return MakeCurve(parts[0]->Degree(), poles, {}, knots);
}

Handle(Geom_BSplineCurve) FitCurve(const std::vector<gp_XYZ>& points) {
  std::vector<CurvePlace> places;
  for (const gp_XYZ& point : points) {
    const double way = places.empty() ? 0 : (point - places.back().point).Modulus();
    // The length of the way so far is the parameter. Repeated points are dropped, since a span of
    // 0 would be divided by later.
    if (places.empty() || way > 1e-9) places.push_back({places.empty() ? 0 : places.back().parameter + way, point, {}});
  }
  const size_t n = places.size();
  if (n < 2) throw Unreadable{"curve without length"};
  const bool is_closed = n > 3 && (places[0].point - places[n - 1].point).Modulus() < 1e-6;
  const auto slope = [&](size_t i) {
    return (places[i + 1].point - places[i].point) / (places[i + 1].parameter - places[i].parameter);
  };
  const auto span = [&](size_t i) { return places[i + 1].parameter - places[i].parameter; };
  // Of the parabola through a place and those beside it.
  const auto between = [&](size_t before, size_t after) {
    // The shorter span weighs more: slopes 2 and 6 over spans 1 and 3 give 3.
    return (slope(before) * span(after) + slope(after) * span(before)) / (span(before) + span(after));
  };
  for (size_t i = 1; i + 1 < n; ++i) places[i].speed = between(i - 1, i);
  // On a closed curve the last piece and the first are neighbours, so both ends share one speed
  // and the seam is smooth.
  if (is_closed) places[0].speed = places[n - 1].speed = between(n - 2, 0);
  else if (n == 2) places[0].speed = places[1].speed = slope(0);
  else places[0].speed = slope(0) * 2 - places[1].speed, places[n - 1].speed = slope(n - 2) * 2 - places[n - 2].speed;
  return SplineThrough(places);
}

}  // namespace kvn::kernel::parasolid
