/*
 * Turns number fields of exact bodies into vectors, points, axes and weights, relying on Field to
 * refuse one with too few numbers.
 */
#include "kernel/formats/creo/exact_values.h"

#include "kernel/formats/creo/splines.h"

namespace kvn::kernel::creo {

std::vector<double> NumbersOf(const Field& field, std::string_view name, size_t least) {
  const std::span<const double> numbers = field.Numbers(name, least);
  return {numbers.begin(), numbers.end()};
}

std::vector<gp_XYZ> PointsOf(const Field& field, std::string_view name) { return PointsIn(field.Numbers(name, 3)); }
gp_XYZ PointOf(const Field& field, std::string_view name) { return PointsOf(field, name)[0]; }

// The axes are the columns of three rows; the origin is the fourth.
gp_Ax3 AxesOf(const Field& field) {
  const std::span<const double> n = field.Numbers("local_sys", 12);
  gp_Ax3 axes(gp_Pnt(n[9], n[10], n[11]), gp_Dir(n[2], n[5], n[8]), gp_Dir(n[0], n[3], n[6]));
  // gp_Ax3 takes only the normal and X and makes Y right-handed. Where the file's own Y points the
  // other way, Y is turned round, so a mirrored system stays mirrored.
  if (axes.YDirection().XYZ().Dot({n[1], n[4], n[7]}) < 0) axes.YReverse();
  return axes;
}

std::vector<double> WeightsOf(const Field& spline) {
  return spline["weights"] ? NumbersOf(spline, "weights") : std::vector<double>();
}

}  // namespace kvn::kernel::creo
