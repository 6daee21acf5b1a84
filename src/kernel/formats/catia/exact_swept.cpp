#include "kernel/formats/catia/exact_swept.h"

#include <Geom_Circle.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <algorithm>
#include <gp_Ax1.hxx>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::catia {
namespace {

using Form = ExactObject::Form;

gp_XYZ ReadPoint(ObjectReader& in) {
  const std::vector<double> numbers = in.Doubles(3);
  return {numbers[0], numbers[1], numbers[2]};
}

struct PlaneChart {
  gp_XYZ origin, u, v;
  gp_XYZ At(double x, double y) const { return origin + u * x + v * y; }
};

// Bits tell what is 0, and for both directions whether what isn't is 1.
PlaneChart ReadOlderPlane(ObjectReader& in) {
  constexpr uint32_t kUsual = 0x1800;
  const uint32_t bits = in.Whole();
  if ((bits & kUsual) != kUsual) throw Unreadable{"older kind of plane"};
  PlaneChart plane{};
  const auto read = [&](gp_XYZ& vector, int first, bool has_ones) {
    for (int i = 0; i < 3; ++i)
      if (!(bits >> (first + i) & 1)) vector.SetCoord(i + 1, has_ones ? 1 : in.Get<double>());
  };
  read(plane.origin, 0, false);
  read(plane.u, 4, bits >> 3 & 1);
  read(plane.v, 8, bits >> 7 & 1);
  return plane;
}

// What is 0 of its directions is left out.
PlaneChart ReadPlane(const ExactObject& object) {
  if (object.type != ExactObject::Plane) throw Unreadable{"curve that isn't on a plane"};
  constexpr size_t kOldMark = 0xb4;
  ObjectReader in(object);
  if (object.form == Form::Packed && object.content.size() % 8 == 3) return ReadOlderPlane(in);
  if (object.form == Form::Numbered) in.Pass(1);
  else if (object.content.size() % 8 != 1 || static_cast<uint8_t>(object.content[0]) == kOldMark)
    throw Unreadable{"older kind of plane"};
  PlaneChart plane{ReadPoint(in), {}, {}};
  const auto missing = object.form == Form::Numbered ? uint8_t{0} : in.Get<uint8_t>();
  for (int i = 0; i < 6; ++i)
    if (!(missing & 1 << i)) (i < 3 ? plane.u : plane.v).SetCoord(i % 3 + 1, in.Get<double>());
  return plane;
}

// Of degree 5, told by points with two derivatives.
Handle(Geom_BSplineCurve) ReadCurveOnPlane(const ExactObjects& objects, const ExactObject& object) {
  ObjectReader in(object);
  const PlaneChart plane = ReadPlane(objects.At(in.Reference()));
  in.Whole();
  const uint32_t count = in.Whole();
  const std::vector<double> knots = ReadKnots(in, count);
  if (object.form != Form::Plain) throw Unreadable{"older kind of curve"};
  in.Pass(5);
  std::vector<double> rows = in.Doubles(size_t{4} * count);  // both parameters, and their first derivatives
  in.Pass(2);
  std::ranges::copy(in.Doubles(size_t{2} * count), std::back_inserter(rows));
  std::vector<gp_Pnt> poles;
  const auto vector = [&](size_t order, size_t i) {
    const size_t at = 2 * order * count + i;
    return plane.u * rows[at] + plane.v * rows[at + count];
  };
  Knots all{knots, std::vector<int>(count, 5)};
  all.multiplicities.front() = all.multiplicities.back() = 6;
  for (size_t i = 0; i + 1 < count; ++i) {
    const double length = knots[i + 1] - knots[i];
    const gp_XYZ from = plane.origin + vector(0, i), to = plane.origin + vector(0, i + 1);
    const gp_XYZ start = vector(1, i) * (length / 5), end = vector(1, i + 1) * (length / 5);
    const gp_XYZ bend = vector(2, i) * (length * length / 20), end_bend = vector(2, i + 1) * (length * length / 20);
    if (i == 0) poles.emplace_back(from);
    for (const gp_XYZ& pole : {from + start, from + start * 2 + bend, to - end * 2 + end_bend, to - end, to})
      poles.emplace_back(pole);
  }
  const Handle(Geom_BSplineCurve) curve = MakeCurve(5, poles, {}, all);
  for (int i = curve->NbKnots() - 1; i > 1; --i) curve->RemoveKnot(i, 3, 1e-6);  // else it would have kinks
  return curve;
}

Handle(Geom_Curve) ReadCircleOnPlane(const ExactObjects& objects, const ExactObject& object) {
  const bool is_numbered = object.form == Form::Numbered;
  ObjectReader in(object);
  if (is_numbered) in.Pass(1);
  const PlaneChart plane = ReadPlane(objects.At(in.Reference()));
  const std::vector<double> center = in.Doubles(2);
  if (is_numbered) in.Pass(2);
  const gp_Ax2 place(plane.At(center[0], center[1]), plane.u.Crossed(plane.v), plane.u);
  return new Geom_Circle(place, in.Get<double>());
}

struct Basis {
  int degree;
  Knots knots;
  size_t poles;
};
Basis ReadBasis(ObjectReader& in) {
  const bool is_numbered = in.Is(Form::Numbered);
  const uint32_t degree = in.Whole();
  if (is_numbered) in.Pass(2);
  const uint32_t count = in.Whole();
  if (degree < 1 || degree > 25 || count < 2) throw Unreadable{"degree of a curve"};
  Basis basis{static_cast<int>(degree), {ReadKnots(in, count), std::vector<int>(count, degree == 5 ? 3 : 1)}, 0};
  std::vector<int>& times = basis.knots.multiplicities;
  times.front() = times.back() = basis.degree + 1;
  for (size_t i = 0; is_numbered && i < count; ++i) times[i] = static_cast<int>(std::min(in.Whole(), degree + 1));
  for (const int one : times) basis.poles += one;
  if (basis.poles <= degree + 1) throw Unreadable{"curve without poles"};
  basis.poles -= degree + 1;
  return basis;
}

Handle(Geom_Curve) ReadSplineOnPlane(const ExactObjects& objects, const ExactObject& object) {
  constexpr uint8_t kOnlyLength = 0x1e;
  ObjectReader in(object);
  if (object.form == Form::Numbered) in.Pass(1);
  const PlaneChart plane = ReadPlane(objects.At(in.Reference()));
  const auto head = in.Get<uint8_t>();
  if (object.form == Form::Packed) in.Pass(8);
  if (object.form == Form::Plain) in.Pass(1);
  if (object.form == Form::Packed ? head != kOnlyLength : object.form == Form::Plain && head != 0)
    throw Unreadable{"unknown kind of curve"};
  const Basis basis = ReadBasis(in);
  if (object.form == Form::Plain) in.Pass(1);
  const std::vector<double> numbers = in.Doubles(2 * basis.poles);
  std::vector<gp_Pnt> points;
  for (size_t i = 0; i < numbers.size(); i += 2) points.emplace_back(plane.At(numbers[i], numbers[i + 1]));
  return MakeCurve(basis.degree, points, {}, basis.knots);
}

Handle(Geom_Curve) ReadSplineCurve(const ExactObject& object) {
  ObjectReader in(object);
  if (object.form == Form::Numbered) throw Unreadable{"numbered curve"};
  const Basis basis = ReadBasis(in);
  if (in.Get<uint8_t>() != 1) throw Unreadable{"unknown kind of curve"};
  if (object.form == Form::Plain && in.Get<uint16_t>() != 0) throw Unreadable{"rational curve"};
  const std::vector<double> numbers = in.Doubles(3 * basis.poles);
  std::vector<gp_Pnt> points;
  for (size_t i = 0; i < numbers.size(); i += 3) points.emplace_back(numbers[i], numbers[i + 1], numbers[i + 2]);
  return MakeCurve(basis.degree, points, {}, basis.knots);
}

Handle(Geom_Curve) ReadCurve(const ExactObjects& objects, const ExactObject& object) {
  switch (object.type) {
    case ExactObject::SplineCurve:
      return ReadSplineCurve(object);
    case ExactObject::CurveOnSurface:
      return ReadCurveOnPlane(objects, object);
    case ExactObject::SplineOnSurface:
      return ReadSplineOnPlane(objects, object);
    case ExactObject::CircleOnSurface:
      return ReadCircleOnPlane(objects, object);
    case ExactObject::EdgeCurve: {
      ObjectReader in(object);
      in.Pass(1);  // how many curves it follows
      const ExactObject& along = objects.At(in.Reference());
      if (along.type == ExactObject::EdgeCurve) throw Unreadable{"curve that follows others"};
      return ReadCurve(objects, along);
    }
    default:
      throw Unreadable{"unknown kind of curve"};
  }
}

}  // namespace

std::vector<double> ReadKnots(ObjectReader& in, uint32_t count) {
  constexpr uint8_t kBeginsAtFirst = 4;
  const auto head = in.Get<uint8_t>();
  if (!(head & kBeginsAtFirst) && !in.Is(Form::Numbered)) in.Whole();
  std::vector<double> knots = in.Doubles(count);
  if (knots.size() < 2 || std::ranges::adjacent_find(knots, std::greater_equal()) != knots.end())
    throw Unreadable{"knots that don't rise"};
  return knots;
}

Handle(Geom_Surface) SweptSurface(const ExactObjects& objects, const ExactObject& surface) {
  ObjectReader in(surface);
  if (surface.form == Form::Numbered) in.Pass(1);
  const Handle(Geom_Curve) curve = ReadCurve(objects, objects.At(in.Reference()));
  const gp_XYZ first = ReadPoint(in);
  if (surface.type == ExactObject::Extrusion) return new Geom_SurfaceOfLinearExtrusion(curve, first);
  in.Pass(48);  // where the curve lies round the axis
  return new Geom_SurfaceOfRevolution(curve, gp_Ax1(first, ReadPoint(in)));
}

}  // namespace kvn::kernel::catia
