/*
 * Turns curve records into Traces, and later a part of a Trace into a curve in space. ReadTrace
 * picks a reader by the object's type and hands it the record, which has to be read in the order
 * in which it is stored. Curves on a surface are built flat, with the file's u and v as x and y,
 * and the trace keeps the surface's number and a map from the file's parameter to the curve's own.
 * InSpace applies that map first, then moves the curve rigidly onto a plane, takes a parameter
 * line of the surface, or samples points through it.
 */
#include "kernel/formats/catia/modeller_curves.h"

#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Lin.hxx>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/catia/modeller_chart.h"
#include "kernel/formats/catia/modeller_sampled.h"
#include "kernel/formats/catia/modeller_splines.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel::catia {
namespace {

using Form = ModellerObject::Form;

// --- as files tell them

Trace Line(double u, double v, double along_u, double along_v, const Interval& range) {
  // Geom_Line makes its direction a unit one and counts in length, so the file's parameter is
  // scaled by the magnitude: with (3, 4), the file's 2 lies at 10.
  const gp_Vec along(along_u, along_v, 0);
  return {new Geom_Line(gp_Pnt(u, v, 0), along), 0, range, {along.Magnitude()}};
}

enum Way { Any, AlongV, AlongU };  // most lines go along a parameter, and only tell the other one
Trace LineAlong(int way, double other, const Interval& range) {
  // The direction is a unit one here, so the line's parameter is the file's u or v itself. A way
  // other than AlongU counts as along v.
  return way == AlongU ? Line(0, other, 1, 0, range) : Line(other, 0, 0, 1, range);
}

Trace ReadLine(ObjectReader& in) {
  // Older records tell no way and have both the point and the direction in full; plain ones hold
  // it in two bytes.
  const int way = in.Is(Form::Older) ? int{Any} : in.Is(Form::Plain) ? in.Get<uint16_t>() : in.Whole();
  const auto u = in.Get<double>();
  if (way != Any) return LineAlong(way, u, in.Range());
  const auto v = in.Get<double>(), along_u = in.Get<double>(), along_v = in.Get<double>();
  return Line(u, v, along_u, along_v, in.Range());
}

// Bits tell what follows from the surface: a border of it, and where the line begins and ends.
Trace ReadPackedLineAlong(ObjectReader& in, int way, int bits, const Domain& surface) {
  enum Known { Start = 4, End = 8, Border = 16 };
  constexpr double kEndlessCone = 1e6;  // lines go to where its circle is told
  const Interval &whole = way == AlongU ? surface.u : surface.v, &across = way == AlongU ? surface.v : surface.u;
  // A cone that runs to 1e6 counts as ending at 0, for lines that leave out their end.
  const double end = whole.max == kEndlessCone ? 0 : whole.max;
  // What a bit marks as known isn't stored, so each read depends on the bits before it: first the
  // fixed parameter, then the start, then the end.
  const double other = bits & Border ? across.min : in.Get<double>();
  const double from = bits & Start ? whole.min : in.Get<double>();
  return LineAlong(way, other, {from, bits & End ? end : in.Get<double>()});
}

Trace ReadPackedLine(ObjectReader& in, const std::function<const MeasuredSurface&()>& surface) {
  // Bits 4 and 8 mean something else here than for lines along a parameter, where they stand for
  // the start and the end.
  enum Known { IsBorder = 4, IsEven = 8, IsUpper = 32, IsAgainstV = 64, IsAgainstU = 128 };
  constexpr int kWay = 3, kAlongParameter = IsBorder | IsEven | 16;
  const int bits = in.Get<uint8_t>(), way = bits & kWay;
  // The surface is asked for just where a bit leaves something to it, as reading it can lead to
  // further objects.
  if (way != Any) return ReadPackedLineAlong(in, way, bits, bits & kAlongParameter ? surface().range : Domain());
  if (bits & IsBorder) {
    const auto [u, v] = surface().range;
    const Interval& whole = bits & IsUpper ? u : v;
    // A whole border starts from its middle and runs backwards. With v from 2 to 6 the line begins
    // at 4 and has the range -2 to 2, where -2 is v = 6.
    const double middle = (whole.min + whole.max) / 2, half = whole.Length() / 2;
    return bits & IsUpper ? Line(middle, v.max, -1, 0, {-half, half}) : Line(u.min, middle, 0, -1, {-half, half});
  }
  const auto from = in.Get<double>();
  // An even range tells its start alone: -3 gives -3 to 3.
  const Interval range{from, bits & IsEven ? -from : in.Get<double>()};
  const auto u = in.Get<double>(), v = in.Get<double>();
  if (bits & IsAgainstU) return Line(u, v, -1, 0, range);
  if (bits & IsAgainstV) return Line(u, v, 0, -1, range);
  const auto along_u = in.Get<double>();
  return Line(u, v, along_u, in.Get<double>(), range);
}

gp_Ax2 ReadCenter(ObjectReader& in) {
  const auto u = in.Get<double>();
  // X lies along u and the normal along z, so angles run from u towards v.
  return {{u, in.Get<double>(), 0}, gp::DZ(), gp::DX()};
}

Trace ReadCircle(ObjectReader& in) {
  const gp_Ax2 place = ReadCenter(in);
  if (in.HasNumbers()) in.Whole(), in.Whole();
  const auto radius = in.Get<double>();
  // The file counts along the arc and Geom_Circle in radians: on a radius of 5, the file's 10
  // becomes 2.
  return {new Geom_Circle(place, radius), 0, in.Range(), {1 / radius}};
}

Trace ReadEllipse(ObjectReader& in) {
  gp_Ax2 place = ReadCenter(in);
  in.Whole(), in.Whole();
  const auto radius = in.Get<double>(), other = in.Get<double>();
  place.Rotate(place.Axis(), in.Get<double>());
  const auto [ellipse, parameter] = MakeEllipse(place, radius, other);
  // The file's parameter is divided by the hypotenuse of both radii before the map from
  // MakeEllipse follows: for 3 and 4 that is 5, so 10 becomes 2.
  return {ellipse, 0, in.Range(), ParameterMap{1 / std::hypot(radius, other)}.Then(parameter)};
}

// All u, all v, their derivatives, then the second ones. In space there are three of them.
template <size_t kAxes>
Trace ReadBent(ObjectReader& in) {
  const SplineBasis basis = ReadBasis(in);
  const std::vector<double>& knots = basis.knots.values;
  in.Whole();  // their number once more
  if (kAxes == 2 && !in.Is(Form::Plain)) in.Whole();
  // Values and first derivatives come in one block; the second derivatives stand behind a gap of
  // one or two bytes and are appended, so that row() can address all three alike.
  std::vector<double> rows = in.Doubles(2 * kAxes * knots.size());
  in.Pass(in.Is(Form::Older) || in.Is(Form::Plain) ? 2 : 1);
  std::ranges::copy(in.Doubles(kAxes * knots.size()), std::back_inserter(rows));
  std::vector<BentPoint> points;
  for (size_t i = 0; i < knots.size(); ++i) {
    const auto row = [&](size_t order) {
      // Each order has one run of knots per axis. With 2 axes and 4 knots, the first derivative at
      // knot 1 has its u at 2 * 1 * 4 + 1 = 9 and its v at 13.
      const size_t at = kAxes * order * knots.size() + i;
      return gp_XYZ(rows[at], rows[at + knots.size()], kAxes > 2 ? rows[at + 2 * knots.size()] : 0);
    };
    points.push_back({row(0), row(1), row(2)});
  }
  return {BentCurve(knots, points), 0, in.Range(), {}, knots, basis.first};
}

Trace ReadSpline(ObjectReader& in) {
  enum Known : uint8_t { HasWeights = 1, OnlyLength = 0x1e, HasMoreBehind = 0x60 };
  const uint8_t head = in.Is(Form::Packed) ? in.Get<uint8_t>() : uint8_t{OnlyLength};
  // Apart from the bits for weights and for more behind, the head has to be exactly 0x1e: 0x1f
  // passes and brings weights, 0x1c is refused. The other forms have no head and get a value that
  // passes without weights.
  if ((head & ~(HasWeights | HasMoreBehind)) != OnlyLength) throw Unreadable{"unknown kind of curve"};
  if (in.Is(Form::Packed) || in.Is(Form::Plain)) in.Pass(in.Is(Form::Packed) ? 8 : 2);
  else in.Whole();
  const SplineBasis basis = ReadBasis(in);
  const std::vector<double> numbers = in.Doubles(2 * basis.Poles());
  std::vector<gp_Pnt> poles;
  for (size_t i = 0; i < numbers.size(); i += 2) poles.emplace_back(numbers[i], numbers[i + 1], 0);
  const std::vector<double> weights = in.Doubles(head & HasWeights ? poles.size() : 0);
  // Written as a negation so that NaN is refused too.
  if (std::ranges::any_of(weights, [](double weight) { return !(weight > 0); })) throw Unreadable{"weights of a curve"};
  return {MakeCurve(basis.degree, poles, weights, basis.knots), 0, basis.Range(), {}, basis.knots.values, basis.first};
}

Trace ReadLineInSpace(ObjectReader& in) {
  const gp_XYZ from = ReadPoint(in.bytes());
  return {new Geom_Line(from, ReadPoint(in.bytes())), 0, in.Range()};
}

Trace ReadCircleInSpace(ObjectReader& in) {
  if (!in.HasNumbers()) throw Unreadable{"circle of unknown form"};
  const Chart chart = ReadChart(in.bytes(), Zeros::Stored);
  const auto radius = in.Get<double>();
  return {new Geom_Circle(chart.Place().Ax2(), radius), 0, in.Range(), {1 / radius}};
}

Trace ReadSplineInSpace(ObjectReader& in) {
  const SplineBasis basis = ReadBasis(in);
  // Anything but 0 here is refused, so the poles below can be read without weights.
  if (in.Is(Form::Older) || in.Is(Form::Plain) ? in.Get<uint16_t>() : in.Whole()) throw Unreadable{"rational curve"};
  const Handle(Geom_Curve) curve = MakeCurve(basis.degree, ReadPoints(in.bytes(), basis.Poles()), {}, basis.knots);
  return {curve, 0, basis.Range(), {}, basis.knots.values, basis.first};
}

// --- in space

// The part of a curve, turned so that it rises.
EdgeCurve Rising(const Handle(Geom_Curve)& curve, double from, double to) {
  // Callers may go from the larger parameter to the smaller. A line from 5 to 2 is reversed and
  // then runs from -5 to -2, through the same points in the same order.
  if (from < to) return {curve, from, to};
  return {curve->Reversed(), curve->ReversedParameter(from), curve->ReversedParameter(to)};
}

// Lines along a parameter are simple curves on simple surfaces.
EdgeCurve AlongParameter(const gp_Lin& line, bool is_along_u, const MeasuredSurface& surface, double from, double to) {
  const int axis = is_along_u ? 1 : 2;
  // The direction is 1 or -1 along the axis, so start + way * from is the file's u or v. A start
  // of 4 and a way of -1 turn -2 to 2 into 6 to 2, which Rising then reverses.
  const double start = line.Location().Coord(axis), way = line.Direction().Coord(axis);
  const ParameterMap &ours = is_along_u ? surface.u_map : surface.v_map,
                     &across = is_along_u ? surface.v_map : surface.u_map;
  // Coordinates count from 1, so 3 - axis is the other one, which stays fixed along the line. On a
  // turned surface the file's u is the surface's V, hence the swapped iso lines below.
  const double other = across(line.Location().Coord(3 - axis));
  const Handle(Geom_Curve) curve =
      is_along_u != surface.is_turned ? surface.surface->VIso(other) : surface.surface->UIso(other);
  return Rising(curve, ours(start + way * from), ours(start + way * to));
}

EdgeCurve SampledOn(const Trace& trace, const MeasuredSurface& surface, double from, double to) {
  constexpr double kSame = 1e-9;  // of its length
  const auto [low, high] = std::minmax(from, to);
  std::vector<double> parameters{low};
  // Samples break at the curve's own pieces, where it may be less smooth. Pieces outside the range
  // or almost at the last break are skipped, as they would leave a step of nearly no length: from
  // 0 to 10, pieces at 0, 4 and 12 leave 0, 4, 10.
  for (const double piece : trace.pieces)
    if (piece > parameters.back() + kSame * (high - low) && piece < high - kSame * (high - low))
      parameters.push_back(piece);
  parameters.push_back(high);
  const auto at = [&](double parameter) {
    gp_Pnt flat;
    gp_Vec way;
    trace.curve->D1(parameter, flat, way);
    const SurfacePoint place = surface.At(flat.X(), flat.Y());
    // The chain rule: the speed in space is the surface's two derivatives weighted by the flat
    // curve's speed in u and v.
    return CurvePoint{place.point, place.along_u * way.X() + place.along_v * way.Y()};
  };
  return Rising(Sampled(at, std::move(parameters)), from, to);
}

}  // namespace

Trace ReadTrace(const ModellerObject& object, const std::function<const MeasuredSurface&(uint32_t)>& surface_at) {
  ObjectReader in(object);
  using Function = Trace (*)(ObjectReader&);
  constexpr std::pair<ModellerObject::Type, Function> kFunctions[] = {
      {ModellerObject::LineInSpace, ReadLineInSpace},  {ModellerObject::CircleInSpace, ReadCircleInSpace},
      {ModellerObject::BentInSpace, ReadBent<3>},      {ModellerObject::SplineInSpace, ReadSplineInSpace},
      {ModellerObject::LineOnSurface, ReadLine},       {ModellerObject::CircleOnSurface, ReadCircle},
      {ModellerObject::EllipseOnSurface, ReadEllipse}, {ModellerObject::BentOnSurface, ReadBent<2>},
      {ModellerObject::SplineOnSurface, ReadSpline}};
  const auto found = std::ranges::find(kFunctions, object.type, &std::pair<ModellerObject::Type, Function>::first);
  if (found == std::end(kFunctions)) return {};
  // This relies on the order of the enumerators: the types in space come first. Their references
  // are still read, to get past them.
  if (object.type <= ModellerObject::SplineInSpace) {
    in.KnownReferences(0);
    return found->second(in);
  }
  const uint32_t surface = in.KnownReferences(1)[0];
  Trace trace = object.type == ModellerObject::LineOnSurface && in.Is(Form::Packed)
                    ? ReadPackedLine(in, [&]() -> const MeasuredSurface& { return surface_at(surface); })
                    : found->second(in);
  // The readers leave this at 0, which stands for a curve in space.
  trace.surface = surface;
  return trace;
}

EdgeCurve InSpace(const Trace& trace, const MeasuredSurface& surface, double from, double to) {
  constexpr double kStraight = 1e-12;
  from = trace.parameter(from), to = trace.parameter(to);
  if (surface.surface->IsKind(STANDARD_TYPE(Geom_Plane))) return Rising(InSpace(trace, surface), from, to);
  const auto line = Handle(Geom_Line)::DownCast(trace.curve);
  // A line whose direction has almost no part across is taken as running along that parameter.
  // Surfaces with their own set are sampled even then.
  for (const bool is_along_u : {true, false})
    if (!line.IsNull() && !surface.own && std::abs(line->Lin().Direction().Coord(is_along_u ? 2 : 1)) < kStraight)
      return AlongParameter(line->Lin(), is_along_u, surface, from, to);
  return SampledOn(trace, surface, from, to);
}

Handle(Geom_Curve) InSpace(const Trace& trace, const MeasuredSurface& plane) {
  const auto flat = Handle(Geom_Plane)::DownCast(plane.surface);
  if (flat.IsNull()) throw Unreadable{"curve that isn't in a plane"};
  gp_Trsf onto;
  // This takes coordinates in the plane's system to those of space, so (u, v, 0) lands at the
  // plane's origin plus u along its X and v along its Y. Being rigid, it keeps the parameters.
  onto.SetTransformation(flat->Position(), gp_Ax3());
  return Handle(Geom_Curve)::DownCast(trace.curve->Transformed(onto));
}

}  // namespace kvn::kernel::catia
