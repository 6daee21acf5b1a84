#include "kernel/formats/catia/exact_stored.h"

#include <Geom_Circle.hxx>

#include "kernel/bodies/cubics.h"
#include "kernel/formats/catia/exact_chart.h"
#include "kernel/formats/catia/exact_splines.h"
#include "kernel/formats/catia/exact_swept.h"

namespace kvn::kernel::catia {
namespace {

using Form = ExactObject::Form;

// Bits tell what is 0, and for both directions whether what isn't is 1.
Chart ReadOlderPlane(ObjectReader& in) {
  constexpr uint32_t kUsual = 0x1800;
  const uint32_t bits = in.Whole();
  if ((bits & kUsual) != kUsual) throw Unreadable{"older kind of plane"};
  Chart plane{};
  const auto read = [&](gp_XYZ& vector, int first, bool has_ones) {
    for (int i = 0; i < 3; ++i)
      if (!(bits >> (first + i) & 1)) vector.SetCoord(i + 1, has_ones ? 1 : in.Get<double>());
  };
  read(plane.origin, 0, false);
  read(plane.x, 4, bits >> 3 & 1);
  read(plane.y, 8, bits >> 7 & 1);
  return plane;
}

Chart ReadPlane(const ExactObject& object) {
  if (object.type != ExactObject::Plane) throw Unreadable{"curve that isn't on a plane"};
  constexpr uint8_t kOldMark = 0xb4;
  ObjectReader in(object);
  if (in.Is(Form::Numbered)) return ReadChart(in.bytes(), Zeros::Stored);
  const size_t odd = object.content.size() % 8;
  if (in.Is(Form::Packed) && odd == 3) return ReadOlderPlane(in);
  if (odd != 1 || static_cast<uint8_t>(object.content[0]) == kOldMark) throw Unreadable{"older kind of plane"};
  return ReadChart(in.bytes(), Zeros::LeftOut);
}

// --- curves

// Of degree 5, told by points with two derivatives.
Handle(Geom_Curve) ReadCurveOnPlane(const ExactObjects& objects, const ExactObject& object) {
  ObjectReader in(object);
  const Chart plane = ReadPlane(objects.At(in.Reference()));
  in.Whole();
  const uint32_t count = in.Whole();
  const std::vector<double> knots = ReadKnots(in, count);
  if (!in.Is(Form::Plain)) throw Unreadable{"older kind of curve"};
  in.Pass(5);
  const std::vector<double> u = in.Doubles(count), v = in.Doubles(count), du = in.Doubles(count),
                            dv = in.Doubles(count);
  in.Pass(2);
  const std::vector<double> ddu = in.Doubles(count), ddv = in.Doubles(count);
  std::vector<BentPoint> points;
  for (uint32_t i = 0; i < count; ++i)
    points.push_back({plane.At(u[i], v[i]), plane.x * du[i] + plane.y * dv[i], plane.x * ddu[i] + plane.y * ddv[i]});
  return MakeQuintics(knots, points);
}

Handle(Geom_Curve) ReadCircleOnPlane(const ExactObjects& objects, const ExactObject& object) {
  ObjectReader in(object);
  const Chart plane = ReadPlane(objects.At(in.Reference()));
  const auto u = in.Get<double>(), v = in.Get<double>();
  if (in.Is(Form::Numbered)) in.Pass(2);
  return new Geom_Circle(plane.Place(u, v), in.Get<double>());
}

Handle(Geom_Curve) ReadSplineOnPlane(const ExactObjects& objects, const ExactObject& object) {
  constexpr uint8_t kOnlyLength = 0x1e;
  ObjectReader in(object);
  const Chart plane = ReadPlane(objects.At(in.Reference()));
  const auto head = in.Get<uint8_t>();
  if (in.Is(Form::Packed)) in.Pass(8);
  if (in.Is(Form::Plain)) in.Pass(1);
  if (in.Is(Form::Packed) ? head != kOnlyLength : in.Is(Form::Plain) && head != 0)
    throw Unreadable{"unknown kind of curve"};
  const SplineBasis basis = ReadBasis(in);
  if (in.Is(Form::Plain)) in.Pass(1);
  const std::vector<double> numbers = in.Doubles(2 * basis.Poles());
  std::vector<gp_Pnt> poles;
  for (size_t i = 0; i < numbers.size(); i += 2) poles.emplace_back(plane.At(numbers[i], numbers[i + 1]));
  return MakeCurve(basis.degree, poles, {}, basis.knots);
}

Handle(Geom_Curve) ReadSplineCurve(const ExactObject& object) {
  ObjectReader in(object);
  if (in.Is(Form::Numbered)) throw Unreadable{"numbered curve"};
  const SplineBasis basis = ReadBasis(in);
  if (in.Get<uint8_t>() != 1) throw Unreadable{"unknown kind of curve"};
  if (in.Is(Form::Plain) && in.Get<uint16_t>() != 0) throw Unreadable{"rational curve"};
  return MakeCurve(basis.degree, ReadPoints(in.bytes(), basis.Poles()), {}, basis.knots);
}

// --- surfaces

Handle(Geom_Surface) ReadSpline(const ExactObject& object) {
  constexpr uint8_t kIsRational = 4;
  ObjectReader in(object);
  const SplineBasis u = ReadBasis(in);
  if (in.Is(Form::Plain)) in.Pass(1);
  const SplineBasis v = ReadBasis(in);
  bool is_rational = in.Get<uint8_t>() & kIsRational;
  if (in.Is(Form::Plain)) is_rational = in.Get<uint16_t>() > 0;
  const std::vector<gp_Pnt> poles = ReadPoints(in.bytes(), u.Poles() * v.Poles());
  if (is_rational && in.Is(Form::Packed) && in.Get<uint8_t>() != 0) throw Unreadable{"packed weights"};
  const std::vector<double> weights = in.Doubles(is_rational ? poles.size() : 0);
  return MakeSurface({u.degree, v.degree}, poles, weights, u.Poles(), u.knots, v.knots);
}

Handle(Geom_Surface) ReadFillet(const ExactObject& object) {
  ObjectReader in(object);
  const uint32_t count = in.Whole();
  in.Whole();  // the degree, which is always 5
  if (in.Is(Form::Numbered)) in.Pass(2);
  in.Whole();  // the count once more
  const std::vector<double> knots = ReadKnots(in, count);
  for (uint32_t i = 0; in.Is(Form::Numbered) && i < count; ++i) in.Whole();  // how often they count
  if (in.Is(Form::Plain)) in.Pass(1);
  return FilletSurface(knots, in.Doubles(3 * kFilletNumbers * count));
}

}  // namespace

Handle(Geom_Curve) StoredCurve(const ExactObjects& objects, const ExactObject& object) {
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
      const ExactObject& along = objects.At(FirstReference(object));
      if (along.type == ExactObject::EdgeCurve) throw Unreadable{"curve that follows others"};
      return StoredCurve(objects, along);
    }
    default:
      throw Unreadable{"unknown kind of curve"};
  }
}

Handle(Geom_Surface) StoredSurface(const ExactObjects& objects, const ExactObject& object) {
  switch (object.type) {
    case ExactObject::Spline:
      return ReadSpline(object);
    case ExactObject::Fillet:
      return ReadFillet(object);
    case ExactObject::Extrusion:
    case ExactObject::Revolution: {
      ObjectReader in(object);
      const Handle(Geom_Curve) curve = StoredCurve(objects, objects.At(in.Reference()));
      return SweptSurface(curve, object.type == ExactObject::Extrusion ? Way::Straight : Way::Round, in.bytes());
    }
    default:
      return nullptr;
  }
}

}  // namespace kvn::kernel::catia
