#include "kernel/formats/ifc/alignment.h"

#include <GCPnts_AbscissaPoint.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <functional>
#include <numbers>

#include "kernel/formats/ifc/facets.h"
#include "kernel/formats/ifc/faults.h"
#include "kernel/formats/ifc/placement.h"

namespace kvn::kernel {
namespace {

// The curvature at a length.
using Bend = std::function<double(double)>;

struct Pose {  // in a plane
  double x = 0, y = 0, heading = 0;
  Vec3 Point() const { return {x, y, 0}; }
  Vec3 Way() const { return {std::cos(heading), std::sin(heading), 0}; }
};

// Spirals have one number for each power of the length, the constant last. Zero and nothing mean that it has no part.
Bend PolynomialBend(const IfcEntity& spiral) {
  std::vector<double> factors;
  for (size_t i = spiral.arguments.size() - 1; i > 0; --i) {
    const double term = spiral[i].Number(), power = static_cast<double>(factors.size());
    factors.push_back(term == 0 ? 0 : term / std::pow(std::abs(term), power + 2));
  }
  return [factors](double length) {
    double bend = 0;
    for (size_t i = factors.size(); i > 0; --i) bend = bend * length + factors[i - 1];
    return bend;
  };
}

Bend BendOf(const IfcEntity& curve, double whole) {
  const auto inverse = [&](size_t i) { return curve[i].Number() == 0 ? 0 : 1 / curve[i].Number(); };
  const std::string_view type = curve.type;
  if (type == "IFCLINE") return [](double) { return 0; };
  if (type == "IFCCIRCLE") return [bend = 1 / SizeOf(curve[1])](double) { return bend; };
  if (type == "IFCCLOTHOID") {
    const double constant = curve[1].Number();
    if (constant == 0) throw Unreadable{"clothoid without a constant"};
    return [factor = constant / std::pow(std::abs(constant), 3)](double length) { return factor * length; };
  }
  if (type == "IFCCOSINESPIRAL")
    return [=, wave = inverse(1), constant = inverse(2)](double length) {
      return constant + wave * std::cos(std::numbers::pi * length / whole);
    };
  if (type == "IFCSINESPIRAL") {
    const double linear = curve[2].Number(), factor = linear == 0 ? 0 : linear / std::pow(std::abs(linear), 3);
    return [=, wave = inverse(1), constant = inverse(3)](double length) {
      return constant + factor * length + wave * std::sin(2 * std::numbers::pi * length / whole);
    };
  }
  if (type.ends_with("POLYNOMIALSPIRAL")) return PolynomialBend(curve);
  ThrowUnknown(curve);
}

// One step of a fixed size, by Simpson's rule.
Pose Next(const Pose& pose, const Bend& bend, double from, double step) {
  const double first = bend(from), middle = bend(from + step / 2), last = bend(from + step);
  const double half = pose.heading + step / 24 * (5 * first + 8 * middle - last);
  const double end = pose.heading + step / 6 * (first + 4 * middle + last);
  const auto sum = [&](auto f) { return step / 6 * (f(pose.heading) + 4 * f(half) + f(end)); };
  return {pose.x + sum([](double a) { return std::cos(a); }), pose.y + sum([](double a) { return std::sin(a); }), end};
}

// Y is a polynomial of X, as vertical curves have it. Lengths count from where X is 0.
std::vector<Pose> PosesOfPolynomial(const IfcEntity& curve, double start, double length, int steps) {
  const std::vector<double> y = curve[2].Numbers();
  const auto at = [&](double x) {
    double value = 0, slope = 0;
    for (size_t i = y.size(); i > 0; --i) slope = slope * x + value, value = value * x + y[i - 1];
    return Pose{x, value, std::atan(slope)};
  };
  constexpr int kFine = 20;  // between two poses
  const auto walk = [&](Pose pose, double way) {
    for (int i = 0; i < kFine; ++i) {
      const double half = at(pose.x + way / kFine / 2 * std::cos(pose.heading)).heading;
      pose = at(pose.x + way / kFine * std::cos(half));
    }
    return pose;
  };
  std::vector<Pose> poses{walk(at(0), start)};
  for (int i = 0; i < steps; ++i) poses.push_back(walk(poses.back(), length / steps));
  return poses;
}

std::vector<Pose> PosesOf(const IfcEntity& parent, double start, double length) {
  constexpr double kMostTurned = 1000;
  if (parent.type == "IFCPOLYNOMIALCURVE") return PosesOfPolynomial(parent, start, length, 16);
  const Bend bend = BendOf(parent, std::abs(length));
  const double turn = std::abs(length) * std::max(std::abs(bend(start)), std::abs(bend(start + length)));
  if (!(turn < kMostTurned)) throw Unreadable{"spiral that turns too often"};
  const int steps = 8 + static_cast<int>(turn / 0.1);
  std::vector<Pose> poses{{}};
  for (int i = 0; i < steps; ++i) poses.push_back(Next(poses.back(), bend, start + length * i / steps, length / steps));
  return poses;
}

// What runs back along its parent looks the other way.
Vec3 WayOf(const Pose& pose, double length) { return length < 0 ? -pose.Way() : pose.Way(); }

}  // namespace

IfcPath CurveSegment(const IfcFile& file, const IfcEntity& segment) {
  const IfcEntity parent = file.At(segment[4]);
  const double start = segment[2].Number(), length = segment[3].Number();
  static_cast<void>(ToPoint({start, length, 0}));  // as far as lengths can be told apart
  IfcPath path;
  if (length == 0) return path;  // the last one marks the end
  const std::vector<Pose> poses = PosesOf(parent, start, length);
  const Vec3 first = WayOf(poses[0], length);
  const Matrix4x4 own(Placement{poses[0].Point(), first, Cross({0, 0, 1}, first)});
  const Matrix4x4 place = own.Inverse() * AxesOf(file, segment[1]);
  std::vector<Vec3> points;
  for (const Pose& pose : poses) points.push_back(place.TransformPoint(pose.Point()));
  if (parent.type == "IFCLINE") {
    AddLine(points.front(), points.back(), path);
  } else if (parent.type == "IFCCIRCLE") {
    const size_t last = points.size() - 1, middle = last / 2;
    AddArc(points[0], points[middle / 2], points[middle], path);
    AddArc(points[middle], points[(middle + last) / 2], points[last], path);
  } else {
    AddSmooth(points, place.TransformVector(first), place.TransformVector(WayOf(poses.back(), length)), path);
  }
  return path;
}

// --- in space

MeasuredPath::MeasuredPath(IfcPath path) : path_(std::move(path)) {
  if (path_.empty()) throw Unreadable{"curve without length"};
  for (const Handle(Geom_Curve)& piece : path_) ends_.push_back((ends_.empty() ? 0 : ends_.back()) + LengthOf(piece));
}

size_t MeasuredPath::IndexAt(double length) const {
  const auto end = std::ranges::upper_bound(ends_, length);
  return std::min<size_t>(end - ends_.begin(), path_.size() - 1);
}

Station MeasuredPath::At(double length) const {
  const size_t i = IndexAt(length);
  const GeomAdaptor_Curve curve(path_[i]);
  const double first = curve.FirstParameter(), last = curve.LastParameter(), before = i > 0 ? ends_[i - 1] : 0;
  const double parameter = GCPnts_AbscissaPoint(curve, length - before, first).Parameter();
  return StationAt(path_[i], (parameter - first) / (last - first));
}

Matrix4x4 MeasuredPath::AxesAt(double length) const {
  const Station station = At(length);
  const Vec3 y = Normalized(Cross({0, 0, 1}, station.after));
  if (y == Vec3()) throw Unreadable{"placement along an upright line"};
  return Matrix4x4(Placement{station.point, station.after, y});
}

std::vector<double> MeasuredPath::StopsBetween(double from, double to) const {
  std::vector<double> stops;
  for (size_t i = 0; i < path_.size(); ++i) {
    const double start = i > 0 ? ends_[i - 1] : 0, length = ends_[i] - start;
    const int steps = StepsOf(GeomAdaptor_Curve(path_[i]));
    for (int k = 1; k <= steps; ++k)
      if (const double stop = start + length * k / steps; stop > from && stop < to) stops.push_back(stop);
  }
  return stops;
}

namespace {

// The point of a curve with this X, and its slope. X grows along it.
std::pair<double, double> HeightAt(const Handle(Geom_Curve)& curve, double x) {
  double low = 0, high = 1;
  for (int i = 0; i < 50 && !IsLine(curve); ++i)
    (StationAt(curve, (low + high) / 2).point.x < x ? low : high) = (low + high) / 2;
  const Station at = StationAt(curve, low);
  const double slope = std::abs(at.after.x) > 1e-9 ? at.after.y / at.after.x : 0;
  return {at.point.y + (x - at.point.x) * slope, slope};
}

}  // namespace

IfcPath Raised(const IfcPath& plan, const IfcPath& profile) {
  if (profile.empty()) throw Unreadable{"alignment without a profile"};
  const MeasuredPath way(plan);
  std::vector<double> stops{0, way.Length()};
  for (const double end : way.ends()) stops.push_back(end);
  for (const Handle(Geom_Curve)& piece : profile) stops.push_back(std::clamp(EndOf(piece).X(), 0., way.Length()));
  std::ranges::sort(stops);
  const auto piece_over = [&](double x) {
    const auto piece = std::ranges::find_if(profile, [&](const auto& curve) { return EndOf(curve).X() > x; });
    return piece == profile.end() ? profile.back() : *piece;
  };
  IfcPath path;
  for (size_t i = 1; i < stops.size(); ++i) {
    const double from = stops[i - 1], length = stops[i] - from, middle = from + length / 2;
    if (length <= 1e-6 * way.Length()) continue;
    const Handle(Geom_Curve) height = piece_over(middle), base = way.PieceAt(middle);
    const int steps = IsLine(height) && IsLine(base) ? 1 : 16;
    std::vector<Vec3> points, ways;
    for (int k = 0; k <= steps; ++k) {
      // Not quite to the ends, where the next piece begins.
      const double at = std::clamp(from + length * k / steps, from + 1e-9 * length, from + (1 - 1e-9) * length);
      const auto [z, slope] = HeightAt(height, at);
      const Station station = way.At(at);
      points.push_back({station.point.x, station.point.y, z});
      ways.push_back(Normalized({station.after.x, station.after.y, slope}));
    }
    if (steps == 1) AddLine(points[0], points[1], path);
    else AddSmooth(points, ways.front(), ways.back(), path);
  }
  return path;
}

}  // namespace kvn::kernel
