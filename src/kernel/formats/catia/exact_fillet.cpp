/*
 * Turns the way of a rolling ball, given by values and derivatives at knots, into a rational
 * surface. At blends the numbers of a place, SectionAt makes an arc of poles and weights from
 * them, and Surface lines up such arcs along the way. Sections stay multiplied by their weights
 * until the rows of poles are done, because only in that form can they be blended linearly.
 */
#include "kernel/formats/catia/exact_fillet.h"

#include <algorithm>
#include <cmath>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::catia {

BallWay::BallWay(std::vector<double> knots, std::vector<double> rows)
    : knots_(std::move(knots)), rows_(std::move(rows)) {
  // Knots have to rise strictly, since At divides by the distance between neighbours. Two knots
  // need 3 * 10 * 2 = 60 numbers.
  if (knots_.size() < 2 || rows_.size() != 3 * kNumbers * knots_.size() ||
      std::ranges::adjacent_find(knots_, std::greater_equal()) != knots_.end())
    throw Unreadable{"way of a fillet"};
}

BallPlace BallWay::At(double parameter) const {
  // Leaving out both end knots keeps the piece in range: with knots 0, 1, 2 a parameter of 1 or
  // more falls into the second piece, and anything less into the first. Parameters beyond the ends
  // continue the outer pieces.
  const size_t next = std::upper_bound(knots_.begin() + 1, knots_.end() - 1, parameter) - knots_.begin();
  const double length = knots_[next] - knots_[next - 1], x = (parameter - knots_[next - 1]) / length, y = 1 - x;
  // Poles of the piece of degree 5 that has these derivatives at its ends.
  const double b[] = {y * y * y * y * y,      5 * x * y * y * y * y, 10 * x * x * y * y * y,
                      10 * x * x * x * y * y, 5 * x * x * x * x * y, x * x * x * x * x};
  double value[kNumbers];
  const size_t order = kNumbers * knots_.size();
  for (size_t i = 0; i < kNumbers; ++i) {
    const double* const from = &rows_[(next - 1) * kNumbers + i];
    const double* const to = from + kNumbers;
    // A first derivative moves the next pole by a fifth of the length, a second one bends by a
    // twentieth of its square. For the square of x from 0 to 1 the poles come out as 0, 0, 0.1,
    // 0.3, 0.6, 1.
    const double first = from[order] * length / 5, last = to[order] * length / 5;
    const double bend = from[2 * order] * length * length / 20, end_bend = to[2 * order] * length * length / 20;
    value[i] = *from * b[0] + (*from + first) * b[1] + (*from + 2 * first + bend) * b[2] +
               (*to - 2 * last + end_bend) * b[3] + (*to - last) * b[4] + *to * b[5];
  }
  return {{{value[0], value[1], value[2]}, {value[3], value[4], value[5]}}, {value[6], value[7], value[8]}, value[9]};
}

BallWay::Section BallWay::SectionAt(double parameter, int pieces) const {
  const BallPlace place = At(parameter);
  const gp_XYZ start = place.touched[0] - place.center, end = place.touched[1] - place.center;
  // What is left of the end at right angles to the start, then stretched to the radius. It gives
  // only the direction of the turn; how far to go is told by the angle.
  const gp_XYZ across = end - start * (end.Dot(start) / start.SquareModulus());
  const gp_XYZ side = across.Modulus() > 0 ? across * (start.Modulus() / across.Modulus()) : across;
  const double half = place.angle / pieces / 2;
  Section section;
  for (int i = 0; i <= 2 * pieces; ++i) {  // every second pole lies outside of the arc
    // For a quarter circle in one piece the middle weight is 0.707, which puts that pole at 1.414
    // times the radius.
    const double weight = i % 2 ? std::cos(half) : 1, turn = i * half;
    const gp_XYZ pole = place.center * weight + start * std::cos(turn) + side * std::sin(turn);
    for (const double number : {pole.X(), pole.Y(), pole.Z(), weight}) section.push_back(number);
  }
  return section;
}

// Cubic along the way: its pieces are so short that nobody sees the difference.
Handle(Geom_Surface) BallWay::Surface() const {
  constexpr double kLongestArc = 2, kStep = 1e-4;
  constexpr int kFiner = 6;
  double widest = 0;
  for (const double knot : knots_) widest = std::max(widest, At(knot).angle);
  // The middle weight sinks towards 0 as an arc nears half a turn, so wide ones are split. One
  // number of arcs serves all places, because every row needs equally many poles.
  const int arcs = widest < kLongestArc ? 1 : 2;
  std::vector<double> places;
  for (size_t i = 0; i + 1 < knots_.size(); ++i)
    for (int k = 0; k < kFiner; ++k) places.push_back(knots_[i] + (knots_[i + 1] - knots_[i]) * k / kFiner);
  places.push_back(knots_.back());

  std::vector<gp_Pnt> poles;
  std::vector<double> weights;
  Knots u, v;
  for (size_t i = 0; i < places.size(); ++i) {
    const bool is_first = i == 0, is_last = i + 1 == places.size();
    const double near = kStep * (is_last ? places[i] - places[i - 1] : places[i + 1] - places[i]);
    const double before = is_first ? places[i] : places[i] - near, after = is_last ? places[i] : places[i] + near;
    const Section here = SectionAt(places[i], arcs), a = SectionAt(before, arcs), b = SectionAt(after, arcs);
    // The slope comes from two sections close by, on one side only at the ends. A third of the
    // step along it gives the inner pole of a cubic piece.
    const auto add_row = [&](double reach) {
      for (size_t pole = 0; pole < here.size(); pole += 4) {
        const auto at = [&](size_t k) {
          return here[pole + k] + (b[pole + k] - a[pole + k]) / (after - before) * reach / 3;
        };
        poles.emplace_back(at(0) / at(3), at(1) / at(3), at(2) / at(3)), weights.push_back(at(3));
      }
    };
    add_row(is_first ? 0 : places[i - 1] - places[i]);
    add_row(is_last ? 0 : places[i + 1] - places[i]);
    // Two rows for each place match double knots inside and fourfold ones at the ends: 7 places
    // have 14 rows and 4 + 5 * 2 + 4 = 18 knots.
    u.values.push_back(places[i]), u.multiplicities.push_back(is_first || is_last ? 4 : 2);
  }
  for (int i = 0; i <= arcs; ++i) {
    v.values.push_back(double(i) / arcs);
    v.multiplicities.push_back(i == 0 || i == arcs ? 3 : 2);
  }
  return MakeSurface({3, 2}, poles, weights, 2 * places.size(), u, v);
}

}  // namespace kvn::kernel::catia
