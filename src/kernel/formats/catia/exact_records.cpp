#include "kernel/formats/catia/exact_records.h"

#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <algorithm>
#include <numbers>

#include "kernel/formats/catia/exact_chart.h"
#include "kernel/formats/catia/exact_objects.h"
#include "kernel/formats/catia/exact_splines.h"
#include "kernel/formats/catia/exact_swept.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::catia {
namespace {

enum Type : uint16_t {
  Line = 0x64,
  Circle = 0x65,
  CircleInPlane = 0x97,
  EllipseInPlane = 0x98,
  Curve = 0xC0,  // along another one
  Plane = 0xC8,
  Cylinder = 0xC9,
  Cone = 0xCA,
  Sphere = 0xCB,
  Torus = 0xCC,
  Extrusion = 0xD2,
  Revolution = 0xD3,
  Other = 0xD4,  // this one and those from Fillet on refer to the surface that has come out
  Ball = 0xD8,
  Spline = 0xE7,
  Fillet = 0xF1,
  Corner = 0xF2,
  Chamfer = 0xF4,
  Face = 0x200
};

// Their count comes first.
uint32_t FirstReference(Bytes& in) {
  if (SparseNumber(in) == 0) throw Unreadable{"record that refers to nothing"};
  return SparseNumber(in);
}
uint32_t FirstReference(std::string_view content) {
  Bytes in(content);
  return FirstReference(in);
}

// Of an elementary surface or a circle.
Chart ChartOf(uint16_t type, Bytes& in) {
  constexpr size_t kOldPlane = 121;
  const bool is_full = type != Plane || in.left() == kOldPlane;
  in.Pass(1);
  return ReadChart(in, is_full ? Zeros::Stored : Zeros::LeftOut);
}

Handle(Geom_Curve) ReadArc(const gp_Ax2& place, Bytes& in) {
  const auto radius = in.Get<double>(), from = in.Get<double>(), to = in.Get<double>();  // millimetres along it
  return new Geom_TrimmedCurve(new Geom_Circle(place, radius), from / radius, to / radius);
}

SplineBasis ReadBasis(Bytes& in) {
  constexpr uint32_t kMost = 25;
  const auto degree = in.Get<uint32_t>();
  if (degree < 1 || degree > kMost) throw Unreadable{"degree of a surface"};
  in.Pass(8);
  const size_t count = in.Count(12);
  in.Pass(4);
  SplineBasis basis{static_cast<int>(degree), {in.List<double>(count), {}}};
  for (const uint32_t times : in.List<uint32_t>(count))
    basis.knots.multiplicities.push_back(static_cast<int>(std::min(times, degree + 1)));
  return basis;
}

Handle(Geom_Surface) ReadSpline(Bytes& in) {
  const SplineBasis u = ReadBasis(in), v = ReadBasis(in);
  const bool is_rational = in.Get<uint8_t>();
  in.Pass(1);
  const std::vector<gp_Pnt> poles = ReadPoints(in, u.Poles() * v.Poles());
  const std::vector<double> weights = in.List<double>(is_rational ? poles.size() : 0);
  return MakeSurface({u.degree, v.degree}, poles, weights, u.Poles(), u.knots, v.knots);
}

Handle(Geom_Surface) ReadBall(Bytes& in) {
  const size_t count = in.Count(8);
  in.Pass(20);  // the degree, and the count once more
  const std::vector<double> knots = in.List<double>(count);
  in.Pass(4 * count);
  return FilletSurface(knots, in.List<double>(3 * kFilletNumbers * count));
}

Handle(Geom_Surface) ReadSurface(uint16_t type, std::string_view content) {
  Bytes in(content);
  if (type == Spline || type == Ball) {
    in.Pass(1);
    return type == Spline ? ReadSpline(in) : ReadBall(in);
  }
  if (type < Plane || type > Torus) return nullptr;
  const gp_Ax3 place(ChartOf(type, in).Place());
  if (type == Plane) return new Geom_Plane(place);
  if (type == Cylinder) return new Geom_CylindricalSurface(place, in.Get<double>());
  in.Pass(24);
  const auto size = in.Get<double>();  // the angle of a cone
  if (type == Sphere) return new Geom_SphericalSurface(place, size);
  return type == Cone ? Handle(Geom_Surface)(new Geom_ConicalSurface(place, size, in.Get<double>()))
                      : new Geom_ToroidalSurface(place, size, in.Get<double>());
}

}  // namespace

ExactRecords::ExactRecords(std::string_view modelled) : allowance_(modelled.size()) {
  using std::string_view_literals::operator""sv;
  constexpr size_t kHead = 13;
  for (size_t at = 0; (at = modelled.find("\xE5\x0D"sv, at)) != modelled.npos; ++at) {
    Bytes in(modelled.substr(at));
    if (in.left() < kHead) break;
    in.Pass(3);
    const auto type = in.Get<uint16_t>();
    const auto size = in.Get<uint32_t>(), number = in.Get<uint32_t>();
    if (size <= in.left()) records_[number] = {type, in.Take(size)};
  }
}

const ExactRecords::Record& ExactRecords::At(uint32_t number) const {
  const auto found = records_.find(number);
  if (found == records_.end()) throw Unreadable{"record that isn't there"};
  if (!allowance_.Take(found->second.content.size())) throw Unreadable{"records that are used too often"};
  return found->second;
}

// Lines and arcs in space, and those of sketches.
Handle(Geom_Curve) ExactRecords::CurveOf(uint32_t number) const {
  const Record* record = &At(number);
  if (record->type == Curve) record = &At(FirstReference(record->content));
  Bytes in(record->content);
  if (record->type == Line) {
    in.Pass(1);
    const gp_XYZ from = ReadPoint(in);
    return new Geom_Line(from, ReadPoint(in));
  }
  if (record->type == Circle) {
    const gp_Ax2 place = ChartOf(Circle, in).Place();
    return ReadArc(place, in);
  }
  if (record->type != CircleInPlane && record->type != EllipseInPlane) throw Unreadable{"unknown kind of curve"};
  const Record& plane = At(FirstReference(in));
  if (plane.type != Plane) throw Unreadable{"curve that isn't in a plane"};
  Bytes chart(plane.content);
  const auto u = in.Get<double>(), v = in.Get<double>();
  gp_Ax2 place = ChartOf(Plane, chart).Place(u, v);
  in.Pass(8);
  if (record->type == CircleInPlane) return ReadArc(place, in);
  const auto radius = in.Get<double>(), other = in.Get<double>();
  place.Rotate(place.Axis(), in.Get<double>());
  if (radius >= other) return new Geom_Ellipse(place, radius, other);
  place.Rotate(place.Axis(), std::numbers::pi / 2);
  return new Geom_Ellipse(place, other, radius);
}

Handle(Geom_Surface) ExactRecords::SurfaceOf(uint32_t number) const {
  const Record* record = &At(number);
  if (record->type == Extrusion || record->type == Revolution) {
    Bytes in(record->content);
    const Handle(Geom_Curve) curve = CurveOf(FirstReference(in));
    return SweptSurface(curve, record->type == Extrusion ? Way::Straight : Way::Round, in);
  }
  if (record->type == Other || record->type == Fillet || record->type == Corner || record->type == Chamfer)
    record = &At(FirstReference(record->content));
  return ReadSurface(record->type, record->content);
}

std::vector<ExactRecords::FaceSurface> ExactRecords::Surfaces() const {
  std::vector<FaceSurface> surfaces;
  for (const auto& [number, record] : records_) try {
      if (record.type != Face) continue;
      if (const Handle(Geom_Surface) surface = SurfaceOf(FirstReference(record.content)); !surface.IsNull())
        surfaces.push_back({number, surface});
    } catch (const Unreadable&) {  // the face will miss it
    } catch (const Standard_Failure& failure) {
      ThrowIfOutOfMemory(failure);
    }
  return surfaces;
}

}  // namespace kvn::kernel::catia
