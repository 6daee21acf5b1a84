/*
 * Turns a function that gives points and derivatives into cubics that pass through sampled places
 * with the same slopes. Curves and surfaces start with few pieces, compare the function with the
 * cubic in the middle of pieces, and let Finer halve those that are off by the tolerance or more.
 * They stop once no piece needs halving or the next round would have too many parameters, and
 * return what the present parameters give.
 */
#include "kernel/formats/catia/modeller_sampled.h"

#include <algorithm>

#include "kernel/bodies/cubics.h"

namespace kvn::kernel::catia {
namespace {

constexpr double kTolerance = 1e-5;

// Those with the middles of all pieces that aren't fine yet.
template <class Function>
std::vector<double> Finer(const std::vector<double>& parameters, const Function& is_fine) {
  // Needs at least one parameter. The result has the same size exactly when all pieces are fine,
  // which is how both callers know that they are done.
  std::vector<double> finer{parameters[0]};
  for (size_t i = 0; i + 1 < parameters.size(); ++i) {
    if (!is_fine(i)) finer.push_back((parameters[i] + parameters[i + 1]) / 2);
    finer.push_back(parameters[i + 1]);
  }
  return finer;
}

SurfaceGrid GridOf(const std::function<SurfacePoint(double, double)>& at, const std::vector<double>& u,
                   const std::vector<double>& v) {
  constexpr double kStep = 1e-6;
  const double step = kStep * (v.back() - v.front());
  SurfaceGrid grid{u, v, {}, {}, {}, {}};
  for (const double along : u)
    for (const double across : v) {
      const SurfacePoint here = at(along, across);
      grid.points.push_back(here.point);
      grid.along_u.push_back(here.along_u);
      grid.along_v.push_back(here.along_v);
      // A central difference of the slope along u, so the function is also asked slightly beyond
      // the first and last v.
      grid.mixed.push_back((at(along, across + step).along_u - at(along, across - step).along_u) / (2 * step));
    }
  return grid;
}

}  // namespace

Handle(Geom_Curve) Sampled(const std::function<CurvePoint(double)>& at, std::vector<double> parameters) {
  constexpr size_t kMost = 5000;
  while (true) {
    std::vector<gp_XYZ> points, slopes;
    for (const double parameter : parameters) {
      const CurvePoint place = at(parameter);
      points.push_back(place.point), slopes.push_back(place.along);
    }
    std::vector<double> finer = Finer(parameters, [&](size_t i) {
      const double length = parameters[i + 1] - parameters[i];
      // The middle of the cubic with these ends and slopes. For t² between 0 and 2: (0 + 4) / 2 +
      // (0 - 4) * 2 / 8 = 1, its value at 1.
      const gp_XYZ guess = (points[i] + points[i + 1]) / 2 + (slopes[i] - slopes[i + 1]) * (length / 8);
      return (at(parameters[i] + length / 2).point - guess).Modulus() < kTolerance;
    });
    if (finer.size() == parameters.size() || finer.size() > kMost)
      return MakeCubics(parameters, points, slopes, Bends::AtKnots);
    parameters = std::move(finer);
  }
}

// What is endless ends where no part is.
Handle(Geom_Surface) Sampled(const std::function<SurfacePoint(double, double)>& at, const Domain& range) {
  constexpr double kFarthest = 1e4;
  constexpr int kFirst = 4;
  constexpr size_t kMost = 200;
  const auto begin = [&](const Interval& whole) {
    // A range of -1e7 to 1e7 becomes -10000, -5000, 0, 5000, 10000. Ends in falling order are
    // swapped below, so that the parameters rise.
    const double ends[] = {std::clamp(whole.min, -kFarthest, kFarthest), std::clamp(whole.max, -kFarthest, kFarthest)};
    const auto [from, to] = std::minmax(ends[0], ends[1]);
    std::vector<double> parameters;
    for (int i = 0; i <= kFirst; ++i) parameters.push_back(from + (to - from) * i / kFirst);
    return parameters;
  };
  std::vector<double> u = begin(range.u), v = begin(range.v);
  while (true) {
    const Handle(Geom_Surface) surface = MakeCubicSurface(GridOf(at, u, v), Bends::AtKnots);
    const auto is_near = [&](double along, double across) {
      return surface->Value(along, across).Distance(at(along, across).point) < kTolerance;
    };
    // A piece of u is judged on all v lines, as a new parameter adds a line across the whole grid.
    std::vector<double> finer_u = Finer(u, [&](size_t i) {
      return std::ranges::all_of(v, [&](double across) { return is_near((u[i] + u[i + 1]) / 2, across); });
    });
    std::vector<double> finer_v = Finer(v, [&](size_t i) {
      return std::ranges::all_of(u, [&](double along) { return is_near(along, (v[i] + v[i + 1]) / 2); });
    });
    const bool is_fine = finer_u.size() == u.size() && finer_v.size() == v.size();
    if (is_fine || finer_u.size() > kMost || finer_v.size() > kMost) return surface;
    u = std::move(finer_u), v = std::move(finer_v);
  }
}

}  // namespace kvn::kernel::catia
