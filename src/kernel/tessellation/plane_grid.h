// Finds segments and points of a plane by where they are.
#pragma once

#include <algorithm>
#include <cmath>
#include <gp_XY.hxx>
#include <vector>

namespace kvn::kernel {

class PlaneGrid {
 public:
  // Around all of the points, with room for so many segments.
  PlaneGrid(const std::vector<gp_XY>& points, const std::vector<int>& around, size_t count) {
    gp_XY high = low_ = points[around[0]];
    for (int i : around)
      for (int k = 1; k <= 2; ++k) {
        low_.SetCoord(k, std::min(low_.Coord(k), points[i].Coord(k)));
        high.SetCoord(k, std::max(high.Coord(k), points[i].Coord(k)));
      }
    side_ = std::clamp<int>(std::sqrt(count) / 2, 1, 400);
    for (int k = 0; k < 2; ++k) step_[k] = std::max((high.Coord(k + 1) - low_.Coord(k + 1)) / side_, 1e-300);
    cells_.resize(side_ * side_);
  }

  void Add(const gp_XY& point, int number) {
    cells_[Cell(point.Y(), 1) * side_ + Cell(point.X(), 0)].push_back(number);
  }

  void Add(gp_XY a, gp_XY b, int number) {
    if (a.Y() > b.Y()) std::swap(a, b);
    const int first = Cell(a.Y(), 1), last = Cell(b.Y(), 1);
    const double slope = first < last ? (b.X() - a.X()) / (b.Y() - a.Y()) : 0, slack = step_[0] / 1000;
    for (int row = first; row <= last; ++row) {
      const double from = row == first ? a.X() : a.X() + slope * (low_.Y() + row * step_[1] - a.Y());
      const double to = row == last ? b.X() : a.X() + slope * (low_.Y() + (row + 1) * step_[1] - a.Y());
      const int end = Cell(std::max(from, to) + slack, 0);
      for (int column = Cell(std::min(from, to) - slack, 0); column <= end; ++column)
        cells_[row * side_ + column].push_back(number);
    }
  }

  // Whether a function is true for any number that may lie in a box. It may be asked about one several times.
  template <class Function>
  bool Any(const gp_XY& low, const gp_XY& high, const Function& function) const {
    const int first = Cell(low.X(), 0), last = Cell(high.X(), 0), top = Cell(high.Y(), 1);
    for (int row = Cell(low.Y(), 1); row <= top; ++row)
      for (int column = first; column <= last; ++column)
        for (int number : cells_[row * side_ + column])
          if (function(number)) return true;
    return false;
  }

  // Shows a function what may lie to the right of a place, the near ones first. It answers how far the search has to
  // go.
  template <class Function>
  void GoRight(const gp_XY& from, const Function& function) const {
    double end = 1e300;
    const int row = Cell(from.Y(), 1);
    for (int column = Cell(from.X(), 0); column < side_ && low_.X() + column * step_[0] <= end; ++column)
      for (int number : cells_[row * side_ + column]) end = function(number);
  }

 private:
  int Cell(double at, int k) const {
    const double cell = (at - low_.Coord(k + 1)) / step_[k];
    return cell > 0 ? static_cast<int>(std::min(cell, side_ - 1.)) : 0;  // also for what isn't a number
  }

  gp_XY low_;
  double step_[2];
  int side_;
  std::vector<std::vector<int>> cells_;  // row by row
};

}  // namespace kvn::kernel
