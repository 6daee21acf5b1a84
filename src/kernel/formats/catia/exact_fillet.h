// The surface that a rolling ball leaves: arcs between the two ways on which it touches its supports.
#pragma once

#include <Geom_Surface.hxx>
#include <array>
#include <gp_XYZ.hxx>
#include <vector>

namespace kvn::kernel::catia {

// At a place of the ball's way: where it touches, where its centre is, and the angle in between.
struct BallPlace {
  gp_XYZ touched[2], center;
  double angle;
};
// Each number of them by its value and two derivatives at the knots.
class BallWay {
 public:
  static constexpr size_t kNumbers = 10;

  // Row by row: all values, then all first derivatives, then all second ones. Throws Unreadable.
  BallWay(std::vector<double> knots, std::vector<double> rows);

  BallPlace At(double parameter) const;
  Handle(Geom_Surface) Surface() const;

 private:
  using Section = std::vector<double>;  // poles times their weights, and the weights
  Section SectionAt(double parameter, int pieces) const;

  std::vector<double> knots_, rows_;
};

}  // namespace kvn::kernel::catia
