/*
 * Turns the surface records of a file into OCCT surfaces. ReadSurface picks a reader by kind;
 * turned surfaces and sums read their curves from records nested in their own, and sums end as a
 * sweep or as a spline. Beside the surface goes a flag for parameters that have changed places
 * against the file's. Simplified is a step of its own that trades a surface for an analytic one of
 * the same shape and keeps that flag right.
 */
#include "kernel/formats/rhino/surfaces.h"

#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/rhino/curves.h"
#include "kernel/geometry/occt_surface.h"
#include "kernel/geometry/surface_query.h"

namespace kvn::kernel::rhino {
namespace {

constexpr Id kSpline = "4ED7D4DE-E947-11d3-BFE5-0010830122F0"_id, kPlane = "4ED7D4DF-E947-11d3-BFE5-0010830122F0"_id,
             kTurned = "A16220D3-163B-11d4-8000-0010830122F0"_id, kSum = "C4CD5359-446D-4690-9FF5-29059732472B"_id;
// IsSurface asks this list and ReadSurface has a branch for each entry; a new kind needs both.
constexpr std::array kAll{kSpline, kPlane, kTurned, kSum};

FileSurface ReadPlane(Chunk& data) {
  const Version version = data.ReadVersion();
  const Placement plane = data.Plane();
  Interval extent[2] = {data.Range(), data.Range()};  // of its parameters
  // The later pair, where there is one, replaces the first. The comparisons below are negated so
  // that they refuse NaN as well as empty ranges.
  if (version.minor >= 1) extent[0] = data.Range(), extent[1] = data.Range();
  if (!(extent[0].Length() > 0) || !(extent[1].Length() > 0)) throw Unreadable{"a plane without size"};
  const Handle(Geom_Surface) whole = new Geom_Plane(ToAxes(plane));
  return {new Geom_RectangularTrimmedSurface(whole, extent[0].min, extent[0].max, extent[1].min, extent[1].max)};
}

Handle(Geom_Curve) Trimmed(const CurvePiece& piece) {
  return new Geom_TrimmedCurve(piece.curve, piece.range.min, piece.range.max);
}

FileSurface ReadTurned(Chunk& data) {
  const Version version = data.ReadVersion();
  const Vec3 from = data.Point(), to = data.Point(), way = to - from;
  const Interval angles = data.Range();
  if (version.major > 1) data.Pass(2 * sizeof(double));  // its parameter
  data.Pass(6 * sizeof(double));
  const bool is_swapped = data.Whole() != 0;
  if (!data.Flag()) throw Unreadable{"a turned surface without curve"};
  Record record = ReadRecord(data);
  const CurvePiece curve = Joined(ReadCurve(record));
  // Has to come before gp_Dir, which can't be made from a zero vector.
  if (!(Length(way) > 0) || !(angles.Length() > 0)) throw Unreadable{"a turned surface without axis"};
  const gp_Ax1 axis(ToPoint(from), gp_Dir(way.x, way.y, way.z));
  Handle(Geom_Surface) surface = new Geom_SurfaceOfRevolution(Trimmed(curve), axis);
  // Trims the angle only, which is U here. A range of half a turn is cut, a full one within 1e-9
  // is left whole, so that it stays closed.
  if (angles.Length() < 2 * M_PI - 1e-9)
    surface = new Geom_RectangularTrimmedSurface(surface, angles.min, angles.max, true);
  return {surface, is_swapped};
}

// The sum of two curves: a sweep where one of them is straight.
FileSurface ReadSum(Chunk& data) {
  data.ReadVersion();
  const Vec3 base = data.Point();
  data.Pass(6 * sizeof(double));
  Record entities[2] = {ReadRecord(data), ReadRecord(data)};
  const CurvePiece curves[2] = {Joined(ReadCurve(entities[0])), Joined(ReadCurve(entities[1]))};
  // Tries the second curve first, as then the profile keeps U and the line V, as in the file. If
  // only the first is straight, they change places and the flag says so.
  for (const int straight : {1, 0}) {
    const auto line = Handle(Geom_Line)::DownCast(curves[straight].curve);
    if (line.IsNull()) continue;
    // The profile is moved to where the line's piece starts, so the sweep runs from 0: a range of
    // 2 to 5 on the line becomes V from 0 to 3.
    const gp_Vec shift(gp_Vec(base.x, base.y, base.z) + gp_Vec(curves[straight].Start().XYZ()));
    const auto profile = Handle(Geom_Curve)::DownCast(Trimmed(curves[1 - straight])->Translated(shift));
    const Handle(Geom_Surface) swept = new Geom_SurfaceOfLinearExtrusion(profile, line->Position().Direction());
    return {new Geom_RectangularTrimmedSurface(swept, 0, curves[straight].range.Length(), false), straight == 0};
  }
  Handle(Geom_BSplineCurve) splines[2];
  for (int k = 0; k < 2; ++k) splines[k] = GeomConvert::CurveToBSplineCurve(Trimmed(curves[k]));
  std::vector<gp_Pnt> poles;
  std::vector<double> weights;
  for (int i = 1; i <= splines[0]->NbPoles(); ++i)
    for (int j = 1; j <= splines[1]->NbPoles(); ++j) {
      // Adding poles and multiplying weights gives the exact sum, also for rational curves. The
      // second curve runs fastest, which fits the first one's number of poles being passed as
      // rows: 3 and 4 poles make 12 in 3 rows.
      poles.emplace_back(splines[0]->Pole(i).XYZ() + splines[1]->Pole(j).XYZ() + gp_XYZ(base.x, base.y, base.z));
      weights.push_back(splines[0]->Weight(i) * splines[1]->Weight(j));
    }
  const auto knots_of = [](const Handle(Geom_BSplineCurve)& spline) {
    const TColStd_Array1OfReal& knots = spline->KnotSequence();
    return KnotsFrom({knots.begin(), knots.end()});
  };
  return {MakeSurface({splines[0]->Degree(), splines[1]->Degree()}, poles, weights, splines[0]->NbPoles(),
                      knots_of(splines[0]), knots_of(splines[1]))};
}

}  // namespace

bool IsSurface(Id kind) { return std::ranges::find(kAll, kind) != kAll.end(); }

FileSurface ReadSurface(Record& record) {
  if (record.kind == kSpline) return ReadSplineSurface(record.data);
  if (record.kind == kPlane) return ReadPlane(record.data);
  if (record.kind == kTurned) return ReadTurned(record.data);
  if (record.kind == kSum) return ReadSum(record.data);
  throw Unreadable{"a surface of an unknown kind"};
}

FileSurface ReadSplineSurface(Chunk& data) {
  data.ReadVersion();
  const int dimension = data.Whole();
  const bool is_rational = data.Whole() != 0;
  const int order[2] = {data.Whole(), data.Whole()};
  const int rows = data.Whole();
  data.Pass(3 * sizeof(int32_t) + 6 * sizeof(double));
  const std::vector<double> knots[2] = {data.List<double>(), data.List<double>()};
  // Also keeps rows from being zero in the division below.
  if (dimension < 1 || dimension > 3 || rows < 2) throw Unreadable{"a surface of odd dimension"};
  // The numbers for one pole: 4 for a rational one in space, 3 without a weight.
  const size_t each = dimension + is_rational, count = data.Count(each * sizeof(double));
  const Poles poles = PolesOf(data.List<double>(count * each), dimension, is_rational);
  for (int k = 0; k < 2; ++k) {
    const size_t along = k ? poles.points.size() / rows : rows;
    // The file lists order + poles - 2 knots, two fewer than a full sequence: order 4 with 4 poles
    // has 6, not 8.
    if (order[k] < 2 || along < static_cast<size_t>(order[k]) || knots[k].size() != order[k] + along - 2)
      throw Unreadable{"knots"};
  }
  return {MakeSurface({order[0] - 1, order[1] - 1}, poles.points, poles.weights, rows, KnotsFrom(AllKnots(knots[0])),
                      KnotsFrom(AllKnots(knots[1])))};
}

FileSurface Simplified(const FileSurface& surface) {
  // Trimmed planes and splines come back as they are, so it's turned and swept surfaces that get
  // looked at.
  if (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface.surface); !trimmed.IsNull())
    if (trimmed->BasisSurface()->IsKind(STANDARD_TYPE(Geom_Plane))) return surface;
  if (surface.surface->IsKind(STANDARD_TYPE(Geom_BSplineSurface))) return surface;
  constexpr double kSame = 1e-8;
  const Ref<Surface> found = RecognizeAnalytic(*FromOcct(surface.surface), kSame);
  if (!found) return surface;
  const OcctSurface simple = ToOcct(*found);
  // Turned twice is not turned: if the new parameters flip the normal, the flag changes, else it
  // stays.
  return {simple.surface, surface.is_turned != simple.parameters.FlipsNormal()};
}

}  // namespace kvn::kernel::rhino
