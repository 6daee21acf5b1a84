/*
 * Reads curves into pieces, cuts and joins them, and hands them on as OCCT curves or as those of
 * the model. Each piece has a range, in the parameters of its OCCT curve, and a share, the stretch
 * of the file's parameters that it covers. Edges and curves of curves refer to shares, so every
 * step that changes one has to keep the two in line. ReadCurve picks the reader by the kind of the
 * record and is called again for curves within curves.
 */
#include "kernel/formats/rhino/curves.h"

#include <GCPnts_AbscissaPoint.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/rhino/surfaces.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel::rhino {
namespace {

constexpr Id kLine = "4ED7D4DB-E947-11d3-BFE5-0010830122F0"_id, kArc = "CF33BE2A-09B4-11d4-BFFB-0010830122F0"_id,
             kCircle = "CF33BE29-09B4-11d4-BFFB-0010830122F0"_id, kSpline = "4ED7D4DD-E947-11d3-BFE5-0010830122F0"_id,
             kPolyline = "4ED7D4E6-E947-11d3-BFE5-0010830122F0"_id,
             kCurveOfCurves = "4ED7D4E0-E947-11d3-BFE5-0010830122F0"_id,
             kOnSurface = "4ED7D4D8-E947-11d3-BFE5-0010830122F0"_id;
// What IsCurve accepts. A kind that is added to ReadCurve has to be added here too, and the other
// way round.
constexpr std::array kAll{kLine, kArc, kCircle, kSpline, kPolyline, kCurveOfCurves, kOnSurface};

void CheckNumbers(const std::vector<double>& numbers) {
  constexpr double kFarthest = 1e30;
  if (!std::ranges::all_of(numbers, [](double number) { return std::abs(number) < kFarthest; }))
    throw Unreadable{"a number without sense"};
}

// Nothing for a line without length: curves of curves may have such.
Pieces ReadLine(Chunk& data) {
  data.ReadVersion();
  const Vec3 from = data.Point(), to = data.Point(), way = to - from;
  const Interval share = data.Range();
  const double length = Length(way);
  // A direction can't be made from a vector without length: gp_Dir would throw. The negation
  // catches NaN too.
  if (!(length > 1e-12)) return {};
  // Geom_Line runs at unit speed, so its range is the length, whatever parameters the file gives.
  // A line of length 5 with the share 0 to 1 has the range 0 to 5.
  return {{new Geom_Line(ToPoint(from), gp_Dir(way.x, way.y, way.z)), {0, length}, share}};
}

Pieces ReadArc(Chunk& data, bool is_circle) {
  data.ReadVersion();
  const Placement plane = data.Plane();
  const double radius = data.Number();
  data.Pass(9 * sizeof(double));  // three points on it
  // Arcs store their angles before the share, circles only the share. The order of the two
  // declarators is that of the file.
  const Interval angles = is_circle ? Interval{0, 2 * M_PI} : data.Range(), share = data.Range();
  if (!(radius > 0) || !(angles.max > angles.min)) throw Unreadable{"an arc without length"};
  return {{new Geom_Circle(ToAxes(plane).Ax2(), radius), angles, share}};
}

Pieces ReadPolyline(Chunk& data) {
  data.ReadVersion();
  const auto points = data.List<Vec3>();
  std::vector<double> knots = data.List<double>();
  if (points.size() < 2 || knots.size() != points.size()) throw Unreadable{"a polyline without length"};
  std::vector<double> poles;
  for (const Vec3& point : points) poles.insert(poles.end(), {point.x, point.y, point.z});
  // A spline of order 2 needs as many knots as poles, which the check above makes sure of.
  return {SplineOf(2, knots, poles, 3, false)};
}

Pieces ReadSpline(Chunk& data) {
  data.ReadVersion();
  const int dimension = data.Whole();
  const bool is_rational = data.Whole() != 0;
  const int order = data.Whole();
  data.Pass(3 * sizeof(int32_t) + 6 * sizeof(double));
  const auto knots = data.List<double>();
  if (dimension < 1 || dimension > 3) throw Unreadable{"a curve of odd dimension"};
  // A rational pole has its weight behind its coordinates, so in space it takes four doubles
  // instead of three.
  const size_t each = dimension + is_rational, count = data.Count(each * sizeof(double));
  return {SplineOf(order, knots, data.List<double>(count * each), dimension, is_rational)};
}

// Most have a curve in space too.
Pieces ReadOnSurface(Chunk& data) {
  Record flat = ReadRecord(data);
  // The flat curve has to be read first to get to this mark, even if the curve in space then makes
  // it needless.
  if (data.Whole()) {
    Record in_space = ReadRecord(data);
    return ReadCurve(in_space);
  }
  Record record = ReadRecord(data);
  const Handle(Geom_Surface) surface = ReadSurface(record).surface;
  if (!surface->IsKind(STANDARD_TYPE(Geom_BSplineSurface))) throw Unreadable{"a curve in surface parameters only"};
  // The curve's x and y are parameters of the surface. OnSurface makes a curve in space of it,
  // with a range of its own, while the share stays that of the flat one.
  const CurvePiece way = Joined(ReadCurve(flat));
  const Handle(Geom_Curve) curve = OnSurface(way.curve, way.range.min, way.range.max, surface);
  return {{curve, {curve->FirstParameter(), curve->LastParameter()}, way.share}};
}

}  // namespace

gp_Pnt ToPoint(Vec3 point) { return {point.x, point.y, point.z}; }

gp_Ax3 ToAxes(const Placement& plane) {
  const Vec3 z = plane.Z();
  return {ToPoint(plane.origin), gp_Dir(z.x, z.y, z.z), gp_Dir(plane.x.x, plane.x.y, plane.x.z)};
}

// The file leaves out the first and the last knot, which OCCT counts. Four poles of order 4 come
// with 6 knots, and doubling both ends gives the 8 that are needed.
std::vector<double> AllKnots(const std::vector<double>& knots) {
  if (knots.size() < 2) throw Unreadable{"knots"};
  CheckNumbers(knots);
  std::vector<double> all{knots.front()};
  all.insert(all.end(), knots.begin(), knots.end());
  all.push_back(knots.back());
  return all;
}

Poles PolesOf(const std::vector<double>& numbers, int dimension, bool is_rational) {
  CheckNumbers(numbers);
  Poles poles;
  for (size_t i = 0; i + dimension + is_rational <= numbers.size(); i += dimension + is_rational) {
    const double weight = is_rational ? numbers[i + dimension] : 1;
    if (!(weight > 1e-12)) throw Unreadable{"a pole without weight"};
    double xyz[3] = {0, 0, 0};
    // Rational poles are stored multiplied by their weight: 2, 4, 6 with the weight 2 is the point
    // (1, 2, 3). Coordinates that a flat curve lacks stay 0.
    for (int k = 0; k < dimension; ++k) xyz[k] = numbers[i + k] / weight;
    poles.points.emplace_back(xyz[0], xyz[1], xyz[2]);
    if (is_rational) poles.weights.push_back(weight);
  }
  return poles;
}

CurvePiece SplineOf(int order, const std::vector<double>& knots, const std::vector<double>& numbers, int dimension,
                    bool is_rational) {
  const Poles poles = PolesOf(numbers, dimension, is_rational);
  const size_t count = poles.points.size();
  // Order is compared before it is used as an index below, and the number of knots must be exact.
  // Order 4 with 5 poles takes 7.
  if (order < 2 || count < static_cast<size_t>(order) || knots.size() != order + count - 2) throw Unreadable{"knots"};
  const Handle(Geom_Curve) curve = MakeCurve(order - 1, poles.points, poles.weights, KnotsFrom(AllKnots(knots)));
  // The curve is only defined between these two knots. With order 4 and 5 poles they are knots 2
  // and 4 of the file's list, counted from 0.
  const Interval range{knots[order - 2], knots[count - 1]};
  return {curve, range, range};
}

bool IsCurve(Id kind) { return std::ranges::find(kAll, kind) != kAll.end(); }

Pieces ReadCurve(Record& record) {
  if (record.kind == kLine) return ReadLine(record.data);
  if (record.kind == kArc || record.kind == kCircle) return ReadArc(record.data, record.kind == kCircle);
  if (record.kind == kSpline) return ReadSpline(record.data);
  if (record.kind == kPolyline) return ReadPolyline(record.data);
  if (record.kind == kCurveOfCurves) return ReadCurveOfCurves(record.data);
  if (record.kind == kOnSurface) return ReadOnSurface(record.data);
  throw Unreadable{"a curve of an unknown kind"};
}

Pieces ReadCurveOfCurves(Chunk& data) {
  data.ReadVersion();
  const int count = data.Whole();
  data.Pass(2 * sizeof(int32_t) + 6 * sizeof(double));
  const auto breaks = data.List<double>();
  Pieces all;
  for (int i = 0; i < count; ++i) {
    Record record = ReadRecord(data);
    const Pieces pieces = ReadCurve(record);
    // Skipped without touching the breaks, which are found by the child's place i, so the others
    // keep their shares.
    if (pieces.empty()) continue;
    const bool has_breaks = breaks.size() == static_cast<size_t>(count) + 1;
    // Without a fitting list of breaks each child gets one unit: the third covers 2 to 3.
    const Interval share = has_breaks ? Interval{breaks[i], breaks[i + 1]} : Interval{i * 1., i + 1.};
    const double first = pieces.front().share.min, scale = share.Length() / (pieces.back().share.max - first);
    for (CurvePiece piece : pieces) {
      // Stretches the child's own parameters over its share. With the breaks 0, 2, 5 and a second
      // child that runs from 0 to 1, its middle 0.5 comes to 2 + 0.5 * 3 = 3.5.
      const auto placed = [&](double t) { return share.min + (t - first) * scale; };
      piece.share = {placed(piece.share.min), placed(piece.share.max)};
      all.push_back(piece);
    }
  }
  return all;
}

Pieces PartOf(const Pieces& pieces, Interval part) {
  // A part that is empty or runs backwards isn't taken as a cut: the whole curve comes back.
  if (pieces.empty() || !(part.max > part.min)) return pieces;
  const double tiny = 1e-9 * (pieces.back().share.max - pieces.front().share.min);
  Pieces result;
  for (CurvePiece piece : pieces) {
    const Interval share{std::max(piece.share.min, part.min), std::min(piece.share.max, part.max)};
    // Drops pieces outside the part, and slivers that rounding leaves where the part ends at a
    // joint.
    if (!(share.Length() > tiny)) continue;
    const double scale = piece.range.Length() / piece.share.Length();
    // Kept aside because both ends are measured from the old start. A piece with range 0 to 10 and
    // share 0 to 1, cut to 0.25 to 0.5, gets the range 2.5 to 5.
    const Interval range = piece.range;
    if (share.min > piece.share.min + tiny) piece.range.min = range.min + (share.min - piece.share.min) * scale;
    if (share.max < piece.share.max - tiny) piece.range.max = range.min + (share.max - piece.share.min) * scale;
    piece.share = share;
    result.push_back(piece);
  }
  return result;
}

namespace {

// What meets at a corner may run through its parameter at very different speeds. Triangles on surfaces of such curves
// would be as uneven.
void Even(const Handle(Geom_BSplineCurve)& spline) {
  constexpr double kMostUneven = 4;
  const int count = spline->NbKnots();
  // Corners are the knots where a multiplicity of at least the degree lets the direction jump, and
  // both ends. Between them the knots are only scaled alike, which keeps the shape.
  std::vector<int> corners{1};
  for (int i = 2; i <= count; ++i)
    if (i == count || spline->Multiplicity(i) >= spline->Degree()) corners.push_back(i);
  const GeomAdaptor_Curve curve(spline);
  std::vector<double> lengths, speeds;
  for (size_t i = 1; i < corners.size(); ++i) {
    const double from = spline->Knot(corners[i - 1]), to = spline->Knot(corners[i]);
    lengths.push_back(GCPnts_AbscissaPoint::Length(curve, from, to)), speeds.push_back(lengths.back() / (to - from));
  }
  const auto [slowest, fastest] = std::ranges::minmax(speeds);
  // Leaves curves alone whose stretches differ by no more than four times, and those with a
  // stretch without length, which would give knots that don't rise.
  if (!(slowest > 0) || fastest <= kMostUneven * slowest) return;
  TColStd_Array1OfReal knots = spline->Knots();
  for (size_t i = 1; i < corners.size(); ++i) {
    const int first = corners[i - 1], last = corners[i];
    const double scale = lengths[i - 1] / (spline->Knot(last) - spline->Knot(first));
    // Gives each stretch a width equal to its length. Knots 0, 1, 2 with the lengths 10 and 1
    // become 0, 10, 11. Each knot builds on the new one before it, but the steps come from the old
    // spline, which stays unchanged until SetKnots.
    for (int k = first + 1; k <= last; ++k) knots(k) = knots(k - 1) + (spline->Knot(k) - spline->Knot(k - 1)) * scale;
  }
  spline->SetKnots(knots);
}

}  // namespace

CurvePiece Joined(const Pieces& pieces) {
  if (pieces.empty()) throw Unreadable{"a curve without length"};
  // A single piece keeps its own kind of curve, such as a circle, and its range.
  if (pieces.size() == 1) return pieces[0];
  constexpr double kWidestGap = 0.01;
  std::vector<Handle(Geom_Curve)> parts;
  for (const CurvePiece& piece : pieces)
    parts.push_back(new Geom_TrimmedCurve(piece.curve, piece.range.min, piece.range.max));
  const Handle(Geom_Curve) curve = Join(parts, kWidestGap);
  Even(Handle(Geom_BSplineCurve)::DownCast(curve));
  // The range is asked for only now, as Even may have moved the last knot. The share stays that of
  // the file, which relies on the pieces being in order.
  return {
      curve, {curve->FirstParameter(), curve->LastParameter()}, {pieces.front().share.min, pieces.back().share.max}};
}

namespace {

Ref<Curve> ToModel(const CurvePiece& piece) {
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(piece.curve);
  // Only splines of degree 1 without weights are the straight lines between their poles; others go
  // over as they are, with their range.
  if (spline.IsNull() || spline->Degree() > 1 || spline->IsRational()) return FromOcct(piece.curve, piece.range);
  auto polyline = Make<CurvePolyline>();
  for (const gp_Pnt& pole : spline->Poles()) polyline->points.push_back({pole.X(), pole.Y(), pole.Z()});
  polyline->TrimToDefinition();
  return polyline;
}

}  // namespace

Ref<Curve> ToModel(const Pieces& pieces) {
  if (pieces.empty()) return nullptr;
  if (pieces.size() == 1) return ToModel(pieces[0]);
  auto all = Make<CurveComposite>();
  for (const CurvePiece& piece : pieces) all->curves.push_back(ToModel(piece));
  const gp_Pnt start = pieces.front().Start();
  // The gap allowed grows with the distance from the origin, as rounding does: about 1e-6 at a
  // distance of 1000.
  all->closed = start.Distance(pieces.back().End()) <= 1e-9 * (1 + start.XYZ().Modulus());
  all->TrimToDefinition();
  return all;
}

}  // namespace kvn::kernel::rhino
