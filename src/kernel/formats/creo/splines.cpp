#include "kernel/formats/creo/splines.h"

#include <algorithm>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::creo {

std::vector<gp_XYZ> PointsIn(std::span<const double> numbers) {
  std::vector<gp_XYZ> points;
  for (size_t i = 0; i + 2 < numbers.size(); i += 3) points.emplace_back(numbers[i], numbers[i + 1], numbers[i + 2]);
  return points;
}

std::vector<gp_Pnt> PolesIn(const std::vector<gp_XYZ>& written, std::vector<double>& weights) {
  if (std::ranges::all_of(weights, [](double weight) { return weight == 1; })) weights.clear();
  if (weights.empty()) return {written.begin(), written.end()};
  if (weights.size() != written.size()) throw Unreadable{"weights of a spline"};
  std::vector<gp_Pnt> poles;
  for (size_t i = 0; i < written.size(); ++i) {
    if (!(weights[i] > 0)) throw Unreadable{"weights of a spline"};
    poles.emplace_back(written[i] / weights[i]);
  }
  return poles;
}

Handle(Geom_Surface) SurfaceOfPoles(std::span<const double> degrees, const std::vector<gp_XYZ>& written,
                                    std::vector<double> weights, const std::vector<double>& u,
                                    const std::vector<double>& v) {
  const auto degree_of = [&](int k) { return static_cast<int>(std::clamp(degrees[k], 1., 25.)); };
  const int degree[2] = {degree_of(0), degree_of(1)};
  const std::vector<gp_Pnt> poles = PolesIn(written, weights);
  if (u.size() <= static_cast<size_t>(degree[0]) + 1) throw Unreadable{"knots of a surface"};
  return MakeSurface(degree, poles, weights, u.size() - degree[0] - 1, KnotsFrom(u), KnotsFrom(v));
}

}  // namespace kvn::kernel::creo
