// Where the numbers of a file lie: in units of the plotter, and on the sheet in millimetres.
#pragma once

#include <optional>
#include <vector>

#include "kernel/formats/hpgl/commands.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::hpgl {

constexpr double kUnitsPerMillimetre = 40;

inline double LengthOf(Vec2 way) { return std::hypot(way.x, way.y); }

class Axes {
 public:
  void Reset();
  void BeginSheet() { first_quarters_.reset(); }
  void SetPage(const Command& command);
  // Scales refer to two corners. In percent they count in the page.
  void SetCorners(const Command& command, bool in_percent);
  void SetScale(std::vector<double> scale) { scale_ = std::move(scale), Update(); }
  void Turn(double angle) { quarters_ = static_cast<int>(angle / 90) & 3; }

  Vec2 Factor() const { return factor_; }
  Vec2 Scaled(double x, double y) const { return {x * factor_.x, y * factor_.y}; }
  Vec2 Unscaled(Vec2 way) const { return {way.x / factor_.x, way.y / factor_.y}; }
  Vec2 Plotted(double x, double y) const { return offset_ + Scaled(x, y); }
  // Everything stands as the first line does, however the paper lies in the plotter.
  Vec2 OnSheet(Vec2 plotted);

  Vec2 Window() const { return corners_[1] - corners_[0]; }
  double Diagonal() const { return LengthOf(Window()) / kUnitsPerMillimetre; }

 private:
  void Update();

  Vec2 page_{10000, 7200};  // of plotters whose files don't say how large theirs is
  Vec2 corners_[2] = {{}, page_};
  std::vector<double> scale_;
  Vec2 factor_{1, 1}, offset_;
  int quarters_ = 0;  // by which the axes are turned
  std::optional<int> first_quarters_;
};

}  // namespace kvn::kernel::hpgl
