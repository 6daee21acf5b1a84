/*
 * Builds a fillet from arcs round the ball's centre: the constructor lays curves through both
 * touching points, the centre and the angle, ArcAt evaluates them into one arc, and At and Surface
 * both work from that.
 */
#include "kernel/formats/catia/modeller_fillet.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/formats/catia/modeller_splines.h"

namespace kvn::kernel::catia {

Fillet::Fillet(const std::vector<double>& knots, const std::vector<double>& rows) : knots_(knots) {
  const auto way = [&](size_t first, size_t count) {
    return BentCurve(knots, BentPoints(rows, kNumbers, first, count));
  };
  touched_[0] = way(0, 3), touched_[1] = way(3, 3), center_ = way(6, 3), angle_ = way(9, 1);
  // The angle is the last of each ten numbers, and the first third of the rows holds the values.
  for (size_t i = 9; i < rows.size() / 3; i += kNumbers) widest_ = std::max(widest_, rows[i]);
  if (!(widest_ < 2 * std::numbers::pi)) throw Unreadable{"fillet that turns too far"};
}

MovedArc Fillet::ArcAt(double along) const {
  const gp_XYZ middle = center_->Value(along).XYZ();
  const gp_XYZ start = touched_[0]->Value(along).XYZ() - middle, end = touched_[1]->Value(along).XYZ() - middle;
  // Takes from end its part along start, then gives it the length of start: (2, 0, 0) and (1, 3,
  // 0) make the side (0, 2, 0).
  const gp_XYZ across = end - start * (end.Dot(start) / start.SquareModulus());
  const gp_XYZ side = across.Modulus() > 0 ? across * (start.Modulus() / across.Modulus()) : across;
  return {middle, start, side, 0, angle_->Value(along).X()};
}

gp_XYZ Fillet::At(double along, double share) const {
  const MovedArc arc = ArcAt(along);
  const double turn = share * arc.angle;
  return arc.center + arc.start * std::cos(turn) + arc.side * std::sin(turn);
}

Handle(Geom_Surface) Fillet::Surface() const {
  constexpr double kWidest = 2, kTolerance = 1e-5;
  // Wide arcs are split: an angle of 3 gives 2 parts.
  return SurfaceOfArcs([this](double along) { return ArcAt(along); }, knots_, 1 + static_cast<int>(widest_ / kWidest),
                       kTolerance);
}

}  // namespace kvn::kernel::catia
