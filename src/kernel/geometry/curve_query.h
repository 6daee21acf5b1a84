// What can be asked of a curve of any kind. All throw GeometryError where there is no answer.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kernel/geometry/curve.h"

namespace kvn::kernel {

struct CurvePoint {
  double parameter = 0, distance = 0;  // the distance to what was projected
};

// All places of the interval where the curve is perpendicular to the way to the point, and its nearest end when that is
// nearer than them. The nearest comes first; there is always one.
std::vector<CurvePoint> Project(const Curve& curve, Vec3 point);
// The nearest place that is reached from the start without going farther away.
CurvePoint ProjectFrom(const Curve& curve, Vec3 point, double start);

double Length(const Curve& curve, Interval interval, double tolerance = 1e-8);

// The curve's interval as NURBS. Exact where the definition allows, else within the tolerance. With its parameter kept
// it passes each point at the same t; otherwise at the ends and somewhere near in between, and conics are exact.
Ref<CurveNurbs> ToNurbs(const Curve& curve, double tolerance, bool keep_parameter);

struct AnalyticCurves {
  bool circle = true, line = true;
};
// A line or circle that stays within the tolerance of the curve, and of another that should be the same. It has the
// interval of the curve and its ends at the same parameters. Null when there is none.
Ref<Curve> RecognizeAnalytic(const Curve& curve, double tolerance, AnalyticCurves admitted = {},
                             const Curve* same = nullptr);
// The place from which the squared distances to the points differ least, in the plane of x and y through their middle.
// No number where they lie in a line.
Vec3 CentreOfCircle(std::span<const Vec3> points, Vec3 x, Vec3 y);

double DistanceToTriangle(Vec3 point, Vec3 a, Vec3 b, Vec3 c);

}  // namespace kvn::kernel
