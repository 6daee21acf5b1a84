/*
 * Finds the plane, cylinder or cone in which points lie whose places are known both in space and
 * in parameters. A point of these surfaces is linear in the origin and axes once its parameters
 * are known, so FrameOf solves for these by least squares and then tests every point it was given.
 * HiddenSurface tries the kinds from the simplest on, with growing tolerance, and takes the first
 * whose axes have fitting lengths. If none fits, it throws.
 */
#include "kernel/formats/creo/exact_hidden_surface.h"

#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <gp_Ax3.hxx>
#include <math_Matrix.hxx>
#include <math_SVD.hxx>
#include <math_Vector.hxx>
#include <optional>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::creo {
namespace {

// Points of such surfaces are sums of the origin and the axes, each so many times as the parameters say.
using Shares = std::array<double, 4>;  // of the origin, X, Y and Z
using SharesAt = Shares (*)(double u, double v);

struct Frame {
  gp_XYZ origin, x, y, z;
};

// Each point gives one row of shares. The three coordinates are solved one by one with the same
// decomposition.
std::optional<Frame> FrameOf(std::span<const BorderPoint> points, SharesAt shares_at, double tolerance) {
  const int count = static_cast<int>(points.size());
  math_Matrix shares(1, count, 1, 4);
  for (int i = 0; i < count; ++i) {
    const Shares of_point = shares_at(points[i].flat.x, points[i].flat.y);
    for (int k = 0; k < 4; ++k) shares(i + 1, k + 1) = of_point[k];
  }
  math_SVD equations(shares);
  if (!equations.IsDone()) return {};
  std::array<gp_XYZ, 4> axes;
  for (int coordinate = 1; coordinate <= 3; ++coordinate) {
    math_Vector wanted(1, count), found(1, 4);
    for (int i = 0; i < count; ++i) wanted(i + 1) = points[i].at.Coord(coordinate);
    // For a plane the column of Z is all zeros. The decomposition copes with that by dropping tiny
    // singular values, which leaves Z at zero.
    equations.Solve(wanted, found, 1e-9);
    for (int k = 0; k < 4; ++k) axes[k].SetCoord(coordinate, found(k + 1));
  }
  for (const BorderPoint& point : points) {
    const Shares of_point = shares_at(point.flat.x, point.flat.y);
    gp_XYZ at;
    for (int k = 0; k < 4; ++k) at += axes[k] * of_point[k];
    // Written as a negation so that a distance that is not a number fails too.
    if (!((at - point.at).Modulus() <= tolerance)) return {};
  }
  return Frame{axes[0], axes[1], axes[2], axes[3]};
}

bool AreAlike(double a, double b) { return std::abs(a - b) <= 0.01 * std::max(a, b); }

gp_Ax3 AxesOf(const Frame& frame, const gp_XYZ& z) {
  gp_Ax3 axes(frame.origin, z, frame.x);
  // gp_Ax3 starts out right-handed. If the Y found points the other way, the axes must become
  // left-handed, or angles would run backwards.
  if (axes.YDirection().XYZ().Dot(frame.y) < 0) axes.YReverse();
  return axes;
}

}  // namespace

ExactSurface HiddenSurface(std::span<const BorderPoint> points, double tolerance) {
  constexpr size_t kMost = 2000;
  // Four unknown vectors need at least four points.
  if (points.size() < 4) throw Unreadable{"face without a surface"};
  points = points.first(std::min(points.size(), kMost));
  const auto of_plane = [](double u, double v) { return Shares{1, u, v, 0}; };
  const auto of_cylinder = [](double u, double v) { return Shares{1, std::cos(u), std::sin(u), v}; };
  const auto of_cone = [](double u, double v) { return Shares{1, v * std::cos(u), v * std::sin(u), v}; };
  // Some files are rough. Yet the best surface has to win.
  for (const double allowed : {0.1 * tolerance, tolerance, 10 * tolerance}) {
    // Both parameters of a plane are lengths, so its axes must have length 1, within a hundredth.
    if (const auto frame = FrameOf(points, of_plane, allowed);
        frame && AreAlike(frame->x.Modulus(), 1) && AreAlike(frame->y.Modulus(), 1))
      return {new Geom_Plane(AxesOf(*frame, frame->x.Crossed(frame->y)))};
    for (const bool is_cone : {false, true}) {
      const auto frame = FrameOf(points, is_cone ? SharesAt(of_cone) : SharesAt(of_cylinder), allowed);
      if (!frame || !AreAlike(frame->x.Modulus(), frame->y.Modulus()) || !AreAlike(frame->z.Modulus(), 1)) continue;
      // For a cone, X is as long as the radius grows per unit of height, the tangent of the half
      // angle. With length 1 the angle is 45 degrees and the rate of v about 1.414: height 2
      // becomes 2.83 along the slope, where the radius is 2 again.
      const double radius = frame->x.Modulus(), angle = std::atan(radius);
      if (!is_cone) return {new Geom_CylindricalSurface(AxesOf(*frame, frame->z), radius)};
      return {new Geom_ConicalSurface(AxesOf(*frame, frame->z), angle, 0), {}, {0, 1 / std::cos(angle)}};
    }
  }
  throw Unreadable{"face without a surface"};
}

}  // namespace kvn::kernel::creo
