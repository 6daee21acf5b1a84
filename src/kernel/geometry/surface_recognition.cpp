// Finding the planes, cylinders, spheres, cones and tori that other surfaces are, whole or in part.
//
// Points and normals of the surface give a first guess; least squares of the distances make the best of it, and the
// largest distance decides.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <math_Jacobi.hxx>
#include <math_Matrix.hxx>
#include <optional>

#include "base/angles.h"
#include "kernel/geometry/surface_grid.h"
#include "kernel/geometry/surface_query.h"

namespace kvn::kernel {
namespace {

// --- samples

struct Sample {
  Vec3 point, normal;
  bool counts;
};

// Rows along v, one for each of the ticks in u.
struct Samples {
  Samples(const Surface& surface, std::vector<double> u_ticks, std::vector<double> v_ticks,
          const std::function<bool(Vec2)>& counts)
      : u(std::move(u_ticks)), v(std::move(v_ticks)) {
    all.reserve(u.size() * v.size());
    for (const SurfaceSample& sample : SampleGrid(surface, u, v)) {
      const Vec2 uv{u[all.size() / v.size()], v[all.size() % v.size()]};
      const Vec3 normal = Cross(sample.du, sample.dv);
      const bool is_regular = Length(normal) > 1e-9 * std::max(Dot(sample.du, sample.du), Dot(sample.dv, sample.dv));
      all.push_back({sample.point, is_regular ? Normalized(normal) : Vec3(), !counts || counts(uv)});
      if (all.back().counts) middle += sample.point, ++count;
    }
    middle = middle * (1.0 / std::max<size_t>(count, 1));
    for (const Sample& sample : all) {
      if (sample.counts) size = std::max(size, Distance(sample.point, middle));
    }
  }

  const Sample& At(size_t i, size_t j) const { return all[i * v.size() + j]; }

  // Over those that count and have a normal.
  template <class F>
  void ForEach(F&& f) const {
    for (const Sample& sample : all) {
      if (sample.counts && sample.normal != Vec3()) f(sample.point, sample.normal);
    }
  }

  std::vector<double> u, v;
  std::vector<Sample> all;
  Vec3 middle;
  double size = 0;
  size_t count = 0;
};

// --- least squares

template <size_t N>
using Vector = std::array<double, N>;

// The sum of products of vectors with themselves.
template <size_t N>
class Moments {
 public:
  void Add(const Vector<N>& v) {
    for (size_t i = 0; i < N; ++i) {
      for (size_t j = 0; j < N; ++j) sums_(i + 1, j + 1) += v[i] * v[j];
    }
  }

  struct Eigen {
    double value;
    Vector<N> vector;
  };
  // Ascending.
  std::array<Eigen, N> Eigens() const {
    const math_Jacobi jacobi(sums_);
    std::array<Eigen, N> eigens{};
    for (size_t k = 0; k < N && jacobi.IsDone(); ++k) {
      eigens[k].value = jacobi.Value(k + 1);
      for (size_t i = 0; i < N; ++i) eigens[k].vector[i] = jacobi.Vectors()(i + 1, k + 1);
    }
    std::sort(eigens.begin(), eigens.end(), [](const Eigen& a, const Eigen& b) { return a.value < b.value; });
    return eigens;
  }

  // The shortest x with sums * x = right.
  Vector<N> Solve(const Vector<N>& right) const {
    const auto eigens = Eigens();
    Vector<N> x{};
    for (const Eigen& eigen : eigens) {
      if (eigen.value <= 1e-13 * eigens.back().value) continue;
      double along = 0;
      for (size_t i = 0; i < N; ++i) along += eigen.vector[i] * right[i];
      for (size_t i = 0; i < N; ++i) x[i] += eigen.vector[i] * along / eigen.value;
    }
    return x;
  }

 private:
  math_Matrix sums_{1, N, 1, N, 0.0};
};

Vector<3> ToVector(Vec3 v) { return {v.x, v.y, v.z}; }
Vec3 ToVec3(const Vector<3>& v) { return {v[0], v[1], v[2]}; }

// --- shapes

// Coordinates along a frame whose axis is z.
Placement Around(Vec3 origin, Vec3 z) {
  const Vec3 x = Normalized(Cross(std::abs(z.z) < 0.9 ? Vec3{0, 0, 1} : Vec3{1, 0, 0}, z));
  return {origin, x, Cross(z, x)};
}

struct Shape {
  Kind kind;
  Placement placement;
  double a = 0, b = 0;  // the radius and the semi-angle, or both radii

  Vec3 Local(Vec3 p) const {
    const Vec3 way = p - placement.origin;
    return {Dot(way, placement.x), Dot(way, placement.y), Dot(way, placement.Z())};
  }
  double DistanceOf(Vec3 point) const {
    const Vec3 p = Local(point);
    const double radius = std::hypot(p.x, p.y);
    switch (kind) {
      case Kind::SurfacePlane:
        return p.z;
      case Kind::SurfaceCylinder:
        return radius - a;
      case Kind::SurfaceSphere:
        return Length(p) - a;
      case Kind::SurfaceCone:
        return (radius - a) * std::cos(b) - p.z * std::sin(b);
      default:
        return std::hypot(radius - a, p.z) - b;
    }
  }
  double LargestDistance(const Samples& samples) const {
    double largest = 0;
    for (const Sample& sample : samples.all) {
      const double distance = sample.counts ? std::abs(DistanceOf(sample.point)) : 0;
      if (!std::isfinite(distance)) return INFINITY;
      largest = std::max(largest, distance);
    }
    return largest;
  }
  // A flat piece lies on cylinders, spheres and tori as well, if they are only large enough; so does a cylinder on
  // cones.
  bool IsTrulyCurved(double size) const {
    return kind == Kind::SurfacePlane ||
           (std::abs(a) < 1e5 * size && (kind != Kind::SurfaceCone || std::abs(b) > 1e-6));
  }

  // Shifted along the axes, tilted about two of them, and with other values. Angles come as lengths at the given
  // radius.
  Shape Changed(const Vector<7>& change, double size) const {
    const Vec3 x = placement.x, y = placement.y, z = placement.Z();
    Shape result = *this;
    result.placement = Around(placement.origin + x * change[0] + y * change[1] + z * change[2],
                              Normalized(z + x * (change[3] / size) + y * (change[4] / size)));
    result.a += change[5];
    result.b += kind == Kind::SurfaceCone ? change[6] / size : change[6];
    return result;
  }
};

Shape Refined(Shape shape, const Samples& samples, double tolerance) {
  double largest = shape.LargestDistance(samples);
  const double step = 1e-6 * samples.size;
  for (int round = 0; round < 10 && largest > 1e-6 * tolerance; ++round) {
    std::array<Shape, 7> changed;
    for (size_t i = 0; i < 7; ++i) {
      Vector<7> change{};
      change[i] = step;
      changed[i] = shape.Changed(change, samples.size);
    }
    Moments<7> moments;
    Vector<7> right{};
    samples.ForEach([&](Vec3 point, Vec3) {
      const double distance = shape.DistanceOf(point);
      Vector<7> slopes;
      for (size_t i = 0; i < 7; ++i) slopes[i] = (changed[i].DistanceOf(point) - distance) / step;
      moments.Add(slopes);
      for (size_t i = 0; i < 7; ++i) right[i] -= slopes[i] * distance;
    });
    const Shape next = shape.Changed(moments.Solve(right), samples.size);
    const double next_largest = next.LargestDistance(samples);
    if (!(next_largest < largest)) break;
    shape = next;
    largest = next_largest;
  }
  return shape;
}

// --- first guesses

// Where all points are equally far along their normals: point = centre + radius * normal. The radius may be negative.
struct Centre {
  Vec3 point;
  double radius;
};
template <class ForEach>
Centre CentreOf(ForEach&& for_each) {
  Vec3 points, normals;
  double count = 0, products = 0, squares = 0;
  for_each([&](Vec3 point, Vec3 normal) { points += point, normals += normal, ++count; });
  points = points * (1 / count), normals = normals * (1 / count);
  for_each([&](Vec3 point, Vec3 normal) {
    products += Dot(point - points, normal - normals);
    squares += Dot(normal - normals, normal - normals);
  });
  const double radius = products / squares;
  return {points - normals * radius, radius};
}

Shape GuessPlane(const Samples& samples) {
  Moments<3> moments;
  samples.ForEach([&](Vec3 point, Vec3) { moments.Add(ToVector(point - samples.middle)); });
  return {Kind::SurfacePlane, Around(samples.middle, ToVec3(moments.Eigens()[0].vector))};
}

// All normals are square to the axis.
Shape GuessCylinder(const Samples& samples) {
  Moments<3> moments;
  samples.ForEach([&](Vec3, Vec3 normal) { moments.Add(ToVector(normal)); });
  const Vec3 axis = ToVec3(moments.Eigens()[0].vector);
  const auto across = [&](Vec3 v) { return v - axis * Dot(axis, v); };
  const Centre centre = CentreOf([&](auto&& f) {
    samples.ForEach([&](Vec3 point, Vec3 normal) { f(across(point - samples.middle), across(normal)); });
  });
  return {Kind::SurfaceCylinder, Around(samples.middle + centre.point, axis), std::abs(centre.radius)};
}

Shape GuessSphere(const Samples& samples) {
  const Centre centre = CentreOf([&](auto&& f) { samples.ForEach(f); });
  return {Kind::SurfaceSphere, Around(centre.point, {0, 0, 1}), std::abs(centre.radius)};
}

// All normals have the same angle to the axis, and all tangent planes meet in the apex.
Shape GuessCone(const Samples& samples) {
  Vec3 normals;
  double count = 0;
  samples.ForEach([&](Vec3, Vec3 normal) { normals += normal, ++count; });
  Moments<3> about_middle, moments;
  Vec3 right;
  samples.ForEach([&](Vec3 point, Vec3 normal) {
    about_middle.Add(ToVector(normal - normals * (1 / count)));
    moments.Add(ToVector(normal));
    right += normal * Dot(normal, point - samples.middle);
  });
  const Vec3 apex = samples.middle + ToVec3(moments.Solve(ToVector(right)));
  Vec3 axis = ToVec3(about_middle.Eigens()[0].vector);
  if (Dot(axis, samples.middle - apex) < 0) axis = -axis;
  double heights = 0, radii = 0;
  samples.ForEach([&](Vec3 point, Vec3) {
    heights += Dot(point - apex, axis);
    radii += Length(Cross(axis, point - apex));
  });
  // Measured from the middle of the samples, the values are independent of how far away the apex is.
  const double height = heights / count, angle = std::atan2(radii, heights);
  return {Kind::SurfaceCone, Around(apex + axis * height, axis), height * std::tan(angle), angle};
}

// All normals meet the axis. In Plücker's coordinates that is linear.
Shape GuessTorus(const Samples& samples) {
  Moments<6> moments;
  samples.ForEach([&](Vec3 point, Vec3 normal) {
    const Vec3 moment = Cross(point - samples.middle, normal) * (1 / samples.size);
    moments.Add({moment.x, moment.y, moment.z, normal.x, normal.y, normal.z});
  });
  const Vector<6> line = moments.Eigens()[0].vector;
  const Vec3 direction{line[0], line[1], line[2]}, moment{line[3], line[4], line[5]};
  const Vec3 axis = Normalized(direction);
  const Vec3 on_axis = Cross(direction, moment) * (samples.size / Dot(direction, direction));
  // In the half-plane of each point, the profile is a circle.
  const Centre centre = CentreOf([&](auto&& f) {
    samples.ForEach([&](Vec3 point, Vec3 normal) {
      const Vec3 way = point - samples.middle - on_axis, out = Normalized(way - axis * Dot(axis, way));
      f(Vec3{Dot(out, way), 0, Dot(axis, way)}, Vec3{Dot(out, normal), 0, Dot(axis, normal)});
    });
  });
  return {Kind::SurfaceTorus, Around(samples.middle + on_axis + axis * centre.point.z, axis), centre.point.x,
          std::abs(centre.radius)};
}

// --- from shapes to surfaces

// The range of a value. Here all samples count: those inside a face end short of its borders.
template <class Value>
Interval RangeOf(const Samples& samples, Value&& value) {
  Interval range{INFINITY, -INFINITY};
  for (const Sample& sample : samples.all) {
    const double t = value(sample.point);
    range = {std::min(range.min, t), std::max(range.max, t)};
  }
  return range;
}

// The same for an angle, which goes on from sample to sample beyond a full turn. NaN where there is none, as on the
// axis.
template <class Angle>
Interval AnglesOf(const Samples& samples, Angle&& angle) {
  std::vector<double> row(samples.v.size(), NAN);  // the last known ones
  double last = NAN;
  Interval range{INFINITY, -INFINITY};
  for (size_t i = 0; i < samples.u.size(); ++i) {
    for (size_t j = 0; j < samples.v.size(); ++j) {
      double t = angle(samples.At(i, j).point);
      if (std::isnan(t)) continue;
      const double near = j > 0 && !std::isnan(row[j - 1]) ? row[j - 1] : !std::isnan(row[j]) ? row[j] : last;
      if (!std::isnan(near)) t += kTurn * std::round((near - t) / kTurn);
      last = row[j] = t;
      range = {std::min(range.min, t), std::max(range.max, t)};
    }
  }
  if (range.Length() > kTurn - 1e-7) range.max = range.min + kTurn;
  return range;
}

// Turns the frame so that the surface begins at angle 0.
Interval TurnToStart(Shape& shape, const Samples& samples) {
  const Interval angles = AnglesOf(samples, [&](Vec3 point) {
    const Vec3 p = shape.Local(point);
    return std::hypot(p.x, p.y) > 1e-7 * samples.size ? std::atan2(p.y, p.x) : NAN;
  });
  const Vec3 x = shape.placement.x, y = shape.placement.y;
  const double cos = std::cos(angles.min), sin = std::sin(angles.min);
  shape.placement.x = x * cos + y * sin;
  shape.placement.y = y * cos - x * sin;
  return {0, angles.Length()};
}

// The axis of a sphere is that of the circles that the parameter lines are, if they are any.
Vec3 PolesOf(const Samples& samples, Vec3 centre) {
  Moments<3> rows, columns;
  const auto add = [&](Moments<3>& moments, size_t count, auto&& at) {
    Vec3 middle;
    for (size_t i = 0; i < count; ++i) middle += at(i) * (1.0 / count);
    for (size_t i = 0; i < count; ++i) moments.Add(ToVector(at(i) - middle));
  };
  for (size_t i = 0; i < samples.u.size(); ++i)
    add(rows, samples.v.size(), [&](size_t j) { return samples.At(i, j).point - centre; });
  for (size_t j = 0; j < samples.v.size(); ++j)
    add(columns, samples.u.size(), [&](size_t i) { return samples.At(i, j).point - centre; });
  const auto along_rows = rows.Eigens()[0], along_columns = columns.Eigens()[0];
  return ToVec3(along_rows.value < along_columns.value ? along_rows.vector : along_columns.vector);
}

template <class T>
Ref<T> WithRadii(Ref<T> surface, double T::*a, double value_a, double T::*b = nullptr, double value_b = 0) {
  (*surface).*a = value_a;
  if (b) (*surface).*b = value_b;
  return surface;
}

Ref<Surface> Build(Shape shape, const Samples& samples) {
  const auto height = [&](Vec3 point) { return shape.Local(point).z; };
  Ref<Surface> surface;
  Domain domain;
  switch (shape.kind) {
    case Kind::SurfacePlane: {
      surface = Make<SurfacePlane>();
      Vec3 z = shape.placement.Z();
      samples.ForEach([&](Vec3, Vec3 normal) { z = Dot(z, normal) < 0 ? -z : z; });
      const Vec3 along = samples.At(1, 0).point - samples.At(0, 0).point;
      if (const Vec3 x = Normalized(along - z * Dot(along, z)); x != Vec3())
        shape.placement = {shape.placement.origin, x, Cross(z, x)};
      domain.u = RangeOf(samples, [&](Vec3 point) { return shape.Local(point).x; });
      domain.v = RangeOf(samples, [&](Vec3 point) { return shape.Local(point).y; });
      break;
    }
    case Kind::SurfaceCylinder:
      surface = WithRadii(Make<SurfaceCylinder>(), &SurfaceCylinder::radius, shape.a);
      domain = {TurnToStart(shape, samples), RangeOf(samples, height)};
      break;
    case Kind::SurfaceSphere:
      surface = WithRadii(Make<SurfaceSphere>(), &SurfaceSphere::radius, shape.a);
      shape.placement = Around(shape.placement.origin, PolesOf(samples, shape.placement.origin));
      domain.u = TurnToStart(shape, samples);
      domain.v =
          RangeOf(samples, [&](Vec3 point) { return std::asin(std::clamp(height(point) / shape.a, -1.0, 1.0)); });
      break;
    case Kind::SurfaceCone:
      surface = WithRadii(Make<SurfaceCone>(), &SurfaceCone::radius, shape.a, &SurfaceCone::semi_angle, shape.b);
      domain = {TurnToStart(shape, samples), RangeOf(samples, height)};
      domain.v.min = std::max(domain.v.min, -shape.a / std::tan(shape.b));  // not beyond the apex
      break;
    default:
      surface =
          WithRadii(Make<SurfaceTorus>(), &SurfaceTorus::major_radius, shape.a, &SurfaceTorus::minor_radius, shape.b);
      domain.u = TurnToStart(shape, samples);
      domain.v = AnglesOf(samples, [&](Vec3 point) {
        const Vec3 p = shape.Local(point);
        return std::atan2(p.z, std::hypot(p.x, p.y) - shape.a);
      });
      break;
  }
  if (!surface->IsSound() || domain.IsEmpty()) return {};
  surface->set_frame({shape.placement});
  surface->SetParameterization({}, domain);

  double side = 0;
  samples.ForEach([&](Vec3 point, Vec3 normal) {
    if (side == 0) side = Dot(normal, surface->Normal(Project(*surface, point)[0].uv));
  });
  // Run through backwards, it turns to the other side.
  if (side < 0) surface->SetParameterization({{-1, domain.u.min + domain.u.max}, {}}, domain);
  return surface;
}

// The simplest that the samples admit, unless another is far nearer: a short chamfer is nearly a sphere too.
std::optional<Shape> Fit(const Samples& samples, double tolerance, AnalyticSurfaces admitted) {
  const std::pair<bool, Shape (*)(const Samples&)> guesses[] = {{admitted.plane, GuessPlane},
                                                                {admitted.cylinder, GuessCylinder},
                                                                {admitted.sphere, GuessSphere},
                                                                {admitted.cone, GuessCone},
                                                                {admitted.torus, GuessTorus}};
  constexpr double kFarNearer = 0.1, kExact = 1e-3;
  std::optional<Shape> best;
  double least = tolerance;
  for (const auto& [is_admitted, guess] : guesses) {
    if (!is_admitted) continue;
    const Shape shape = Refined(guess(samples), samples, tolerance);
    const double distance = shape.LargestDistance(samples);
    if (!(distance <= least * (best ? kFarNearer : 1)) || !shape.IsTrulyCurved(samples.size)) continue;
    best = shape, least = distance;
    if (distance <= kExact * tolerance) break;
  }
  return best;
}

std::vector<double> EvenTicks(Interval interval) {
  constexpr int kParts = 7;
  std::vector<double> ticks;
  for (int i = 0; i <= kParts; ++i) ticks.push_back(interval.min + interval.Length() * i / kParts);
  return ticks;
}

}  // namespace

Ref<Surface> RecognizeAnalytic(const Surface& surface, double tolerance, AnalyticSurfaces admitted,
                               const std::function<bool(Vec2)>& counts) {
  // Most surfaces are nothing of the kind, and few samples tell it.
  const Samples few(surface, EvenTicks(surface.domain().u), EvenTicks(surface.domain().v), counts);
  if (few.count >= 16 && !Fit(few, tolerance, admitted)) return {};
  const Samples samples(surface, TicksOf(surface, Direction::U, 16), TicksOf(surface, Direction::V, 16), counts);
  if (samples.count < 4 || samples.size <= tolerance) return {};
  const std::optional<Shape> shape = Fit(samples, tolerance, admitted);
  return shape ? Build(*shape, samples) : nullptr;
}

}  // namespace kvn::kernel
