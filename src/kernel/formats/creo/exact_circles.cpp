/*
 * Recognises a circle in a sampled curve and then tells the angle at a place on it, whole turns
 * included. CircleOf samples the curve, has CentreOfCircle find a centre, refuses bad fits and
 * adds up the turning. AngleAt leans on that sum, so it counts whole turns only once turned is
 * set.
 */
#include "kernel/formats/creo/exact_circles.h"

#include <algorithm>
#include <cmath>

#include "base/angles.h"
#include "kernel/geometry/curve_query.h"

namespace kvn::kernel::creo {

// Never more than half a turn from where even speed would lead.
double Circle::AngleAt(double at) const {
  const gp_Vec way(axes.Location(), curve->Value(start + rate * at));
  const double angle = std::atan2(way.Dot(axes.YDirection()), way.Dot(axes.XDirection()));
  // With turned at two turns and at = 0.5, even speed gives one turn; atan2 gives 0, the remainder
  // is 0 and the result is one turn.
  return turned * at + std::remainder(angle - turned * at, kTurn);
}

std::optional<Circle> CircleOf(const Handle(Geom_Curve)& curve, const Generator& generator, const gp_Dir& axis) {
  std::vector<double> places{0};
  for (size_t i = 1; i < generator.places.size(); ++i)
    for (const double share : {0.25, 0.5, 0.75, 1.})
      places.push_back(generator.places[i - 1] + share * (generator.places[i] - generator.places[i - 1]));
  std::vector<Vec3> points;
  for (const double at : places) {
    const gp_Pnt point = curve->Value(generator.start + generator.rate * at);
    points.push_back({point.X(), point.Y(), point.Z()});
  }
  const gp_Ax2 plane(gp_Pnt(), axis);
  const auto vector = [](const gp_Dir& way) { return Vec3{way.X(), way.Y(), way.Z()}; };
  const Vec3 centre = CentreOfCircle(points, vector(plane.XDirection()), vector(plane.YDirection()));
  const Vec3 out = points[0] - centre;
  Circle circle{curve, generator.start, generator.rate, {}, Length(out)};
  double size = 0;
  for (const Vec3& point : points) size = std::max(size, Distance(point, points[0]));
  // Samples that all coincide end here too, as size is then 0.
  if (!(circle.radius < 1e3 * size)) return {};  // nearly a line
  for (const Vec3& point : points) {
    const double off = std::abs(Distance(point, centre) - circle.radius) + std::abs(Dot(point - centre, vector(axis)));
    if (!(off < 1e-6 * size)) return {};
  }
  circle.axes = gp_Ax3(gp_Pnt(centre.x, centre.y, centre.z), axis, gp_Dir(out.x, out.y, out.z));
  double angle = 0;
  // turned is still 0 here, so AngleAt gives the bare angle, and the remainder takes each step the
  // short way round.
  for (const double at : places) angle += std::remainder(circle.AngleAt(at) - angle, kTurn);
  circle.turned = angle;
  return circle;
}

}  // namespace kvn::kernel::creo
