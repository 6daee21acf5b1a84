/*
 * Builds a cubic spline surface through a grid of points. The constructor reads parameters and
 * points, and Read adds three derivatives to every point: along u, along v and mixed. They come
 * from the file where it has them, else from cubics laid through the rows and columns. The mixed
 * ones are made last, as they are slopes along v of the slopes along u.
 */
#include "kernel/formats/creo/exact_grids.h"

#include "kernel/bodies/cubics.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/exact_values.h"

namespace kvn::kernel::creo {
namespace {

// Files often know derivatives at the border only: the spline is smooth then, and tells the others.
class GridReader {
 public:
  explicit GridReader(const Field& surface) : surface_(surface) {
    grid_.u = NumbersOf(surface, "u_params", 2), grid_.v = NumbersOf(surface, "v_params", 2);
    grid_.points = PointsOf(surface, "i_points");
    // Along finds points by row and column without checking, so the count has to fit before Read
    // runs.
    if (grid_.points.size() != grid_.size()) throw Unreadable{"points of a surface"};
    const std::vector<double> closed = NumbersOf(surface, "tan_cond", 2);
    for (const int k : {0, 1}) is_ring_[k] = closed[k] == kRing;
  }

  Handle(Geom_Surface) Read() {
    if (surface_["uv_deriv"]) {
      grid_.along_u = PointsOf(surface_, "u_tangts"), grid_.along_v = PointsOf(surface_, "v_tangts");
      grid_.mixed = PointsOf(surface_, "uv_deriv");
      return MakeCubicSurface(grid_, Bends::AtKnots);
    }
    const size_t rows = grid_.u.size(), columns = grid_.v.size();
    const std::vector<gp_XYZ> ends_u = EndsAlong(0, "end_u_tangts", columns),
                              ends_v = EndsAlong(1, "end_v_tangts", rows);
    grid_.along_u = Along(0, grid_.points, ends_u);
    grid_.along_v = Along(1, grid_.points, ends_v);
    // In a ring along v the ends are ignored, so ends_v merely fills the place with the right
    // count.
    grid_.mixed = Along(1, grid_.along_u, is_ring_[1] ? ends_v : MixedEnds(ends_v));
    return MakeCubicSurface(grid_, Bends::Smoothly);
  }

 private:
  static constexpr double kRing = 4;

  // The derivatives at both ends of each line: those of all first ends, then those of all last ones. Rings have none.
  std::vector<gp_XYZ> EndsAlong(int k, std::string_view name, size_t lines) const {
    // Along still indexes the ends of a ring, so zeros stand in for them; Slopes doesn't pass them
    // on.
    if (is_ring_[k]) return std::vector<gp_XYZ>(2 * lines);
    std::vector<gp_XYZ> ends = PointsOf(surface_, name);
    if (ends.size() != 2 * lines) throw Unreadable{"directions of a surface"};
    return ends;
  }

  std::vector<gp_XYZ> Slopes(int k, const std::vector<gp_XYZ>& line, const gp_XYZ& first, const gp_XYZ& last) const {
    const std::vector<double>& parameters = k == 0 ? grid_.u : grid_.v;
    return is_ring_[k] ? RingSlopesOf(parameters, line) : SlopesOf(parameters, line, first, last);
  }

  // How values of the grid change along one of its parameters.
  std::vector<gp_XYZ> Along(int k, const std::vector<gp_XYZ>& values, const std::vector<gp_XYZ>& ends) const {
    const size_t rows = grid_.u.size(), columns = grid_.v.size(), lines = k == 0 ? columns : rows;
    const size_t step = k == 0 ? columns : 1, next_line = k == 0 ? 1 : columns;
    std::vector<gp_XYZ> slopes(values.size()), line(values.size() / lines);
    for (size_t i = 0; i < lines; ++i) {
      for (size_t at = 0; at < line.size(); ++at) line[at] = values[i * next_line + at * step];
      const std::vector<gp_XYZ> made = Slopes(k, line, ends[i], ends[lines + i]);
      for (size_t at = 0; at < line.size(); ++at) slopes[i * next_line + at * step] = made[at];
    }
    return slopes;
  }

  // How the ends in v change along u.
  std::vector<gp_XYZ> MixedEnds(const std::vector<gp_XYZ>& ends_v) const {
    // Four corners: both ends in v at the first u, then both at the last u. So the line of one v
    // end starts with corners[end] and stops with corners[2 + end].
    const std::vector<gp_XYZ> corners = EndsAlong(0, "end_uv_deriv", 2);
    const size_t rows = grid_.u.size();
    std::vector<gp_XYZ> mixed;
    for (const size_t end : {0, 1}) {
      // The first ends of all rows lie before the last ones, and the result keeps that order, as
      // Along expects it.
      const auto first = ends_v.begin() + end * rows;
      const std::vector<gp_XYZ> made = Slopes(0, {first, first + rows}, corners[end], corners[2 + end]);
      mixed.insert(mixed.end(), made.begin(), made.end());
    }
    return mixed;
  }

  const Field& surface_;
  SurfaceGrid grid_;
  bool is_ring_[2];
};

}  // namespace

Handle(Geom_Surface) GridSurface(const Field& surface) { return GridReader(surface).Read(); }

}  // namespace kvn::kernel::creo
