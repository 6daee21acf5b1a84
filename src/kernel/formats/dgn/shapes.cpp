/*
 * Turns single elements into OCCT curves, faces and bodies. CurvesOf handles everything drawn as a
 * line and calls itself for the parts of chains; BodyOf picks between cones, spline surfaces and
 * swept bodies, whose profiles come from CurvesOf again and become faces through FlatFace or wires
 * through WireOf. Nothing is kept between calls: each one reads its element anew through Values,
 * and a complex element is named by its index because its components follow it in the file. What
 * can't be built is thrown as Unreadable. Gaps and bumps of up to four steps of the resolution are
 * accepted throughout.
 */
#include "kernel/formats/dgn/shapes.h"

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <BRepOffsetAPI_ThruSections.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrim_Cone.hxx>
#include <BRepPrim_Cylinder.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <ShapeFix_Face.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Pln.hxx>
#include <span>

#include "base/angles.h"
#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/cubics.h"
#include "kernel/bodies/loop_maker.h"
#include "kernel/geometry/occt.h"

namespace kvn::kernel::dgn {
namespace {

// Whole numbers up to this one stand for 0 to 1, so 1073741824 reads as about 0.5. Knots, weights
// and the corners of surface borders are written so.
constexpr double kOne = 2147483647;  // of the numbers that are parts of one

gp_Pnt StartOf(const Handle(Geom_Curve)& curve) { return curve->Value(curve->FirstParameter()); }
gp_Pnt EndOf(const Handle(Geom_Curve)& curve) { return curve->Value(curve->LastParameter()); }

Handle(Geom_Curve) Segment(const gp_Pnt& from, const gp_Pnt& to) {
  const double length = from.Distance(to);
  // A direction can't be made from two equal points, so this has to come before the line is built.
  if (length < 1e-9) throw Unreadable{"line without length"};
  // The parameter of a Geom_Line is the distance from its start, so 0 to length ends exactly at
  // the second point.
  return new Geom_TrimmedCurve(new Geom_Line(from, gp_Vec(from, to)), 0, length);
}

// The axes are those of the circle that an ellipse was made from.
struct ArcValues {
  // An ellipse keeps this start and sweep, since it has no angles written; for an arc they are
  // read first and the rest is laid out the same.
  double start = 0, sweep = kTurn, radii[2];
  gp_Ax2 axes;

  ArcValues(const File& file, const Element& element) {
    Values values(file, element);
    if (element.type == Type::Arc) {
      start = values.Long() / 360000 * kDegree;
      // Read as a signed number, the highest bit takes 2147483648 away, which is added again for
      // the size. An arc of 90 degrees backwards is written as 32400000 with that bit, reads as
      // -2115083648 and comes back as 32400000 / 360000 = 90, now with a minus.
      const double way = values.Long();  // its highest bit only says that it runs backwards
      const double size = (way < 0 ? way + 2147483648 : way) / 360000 * kDegree;
      // An arc with a written sweep of zero keeps the full turn.
      if (size != 0) sweep = way < 0 ? -size : size;
    }
    for (double& radius : radii) radius = values.Length();
    axes = values.Axes();
    // Values gives the axes around the origin; the centre is written behind them and has to be put
    // in afterwards.
    axes.SetLocation(values.RealPoint());
  }

  Handle(Geom_Curve) MakeCurve() const {
    // Asked in this way round so that a radius that isn't a number fails too.
    if (!(radii[0] > 1e-9 && radii[1] > 1e-9)) throw Unreadable{"arc without radius"};
    gp_Ax2 frame = axes;
    double from = start;
    // Trimmed curves run forwards, so a backward arc is seen from the other side: the normal turns
    // over, the X direction stays, and angles change their sign. A start of 30 degrees with a
    // sweep of -90 becomes -30 to 60 in the new frame, which is 30 down to -60 in the old one.
    if (sweep < 0) frame = gp_Ax2(axes.Location(), axes.Direction().Reversed(), axes.XDirection()), from = -from;
    const auto [curve, angle] = MakeEllipse(frame, radii[0], radii[1]);
    // A full turn stays an untrimmed, closed curve, whatever its start was.
    if (std::abs(sweep) > kTurn - 1e-9) return curve;
    // MakeEllipse may measure from another axis than the frame does, so both ends go through the
    // angle function that it returns with the curve.
    return new Geom_TrimmedCurve(curve, angle(from), angle(from + std::abs(sweep)));
  }
};

// Passes through all points but the first two and the last two, which only turn its ends. Each coordinate is a cubic
// of the length of the way straight from point to point.
Handle(Geom_Curve) SmoothCurve(const std::vector<gp_Pnt>& points) {
  // Two points are passed at the least, and each end needs two more for its tangent.
  if (points.size() < 6) throw Unreadable{"curve with too few points"};
  std::vector<double> lengths;
  std::vector<gp_XYZ> slopes;
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    const gp_XYZ way = points[i + 1].XYZ() - points[i].XYZ();
    lengths.push_back(way.Modulus());
    // Equal neighbours get a slope of zero instead of a division by zero.
    slopes.push_back(lengths[i] > 1e-9 ? way / lengths[i] : gp_XYZ());
  }
  // Looks at the slopes from k - 2 to k + 1, so k has to lie between 2 and the third point from
  // the end.
  const auto tangent = [&](size_t k) {
    gp_XYZ result;
    for (int axis = 1; axis <= 3; ++axis) {
      const auto slope = [&](size_t i) { return slopes[i].Coord(axis); };
      // Each slope is weighted by the bend on the other side, so the calmer side wins. For slopes
      // 0, 0, 1, 3 the bends are 0 before and 2 after, and the tangent is (0 * 2 + 1 * 0) / 2 = 0:
      // the straight run stays straight. Without any bend the mean of the middle two is taken.
      const double after = std::abs(slope(k + 1) - slope(k)), before = std::abs(slope(k - 1) - slope(k - 2));
      const double sum = after + before;
      result.SetCoord(axis,
                      sum == 0 ? (slope(k) + slope(k - 1)) / 2 : (slope(k - 1) * after + slope(k) * before) / sum);
    }
    return result;
  };
  std::vector<double> parameters{0};
  std::vector<gp_XYZ> passed{points[2].XYZ()}, tangents{tangent(2)};
  for (size_t k = 2; k + 3 < points.size(); ++k) {
    // Parameters have to grow from knot to knot, so a point that repeats the one before is left
    // out.
    if (lengths[k] < 1e-9) continue;
    parameters.push_back(parameters.back() + lengths[k]);
    passed.push_back(points[k + 1].XYZ()), tangents.push_back(tangent(k + 1));
  }
  return MakeCubics(parameters, passed, tangents, Bends::AtKnots);
}

// --- splines

struct Direction {
  int degree = 1;
  bool is_closed = false;
  size_t poles = 0, written_knots = 0;

  // Only the inner ones are written, and none when they lie evenly.
  DistinctKnots Knots(std::span<const double> written) const {
    // An open direction repeats its ends degree + 1 times: degree 3 with 6 poles has 2 inner
    // knots, and 4 + 2 + 4 = 10 is poles + degree + 1. A closed one has single ends and poles + 1
    // knots in all. The subtraction relies on Spline having refused open directions with too few
    // poles.
    const size_t inner = is_closed ? poles - 1 : poles - degree - 1, at_ends = is_closed ? 1 : degree + 1;
    std::vector<double> knots(at_ends, 0.);
    for (size_t i = 0; i < inner; ++i)
      knots.push_back(i < written.size() ? written[i] : static_cast<double>(i + 1) / static_cast<double>(inner + 1));
    knots.insert(knots.end(), at_ends, 1.);
    // OCCT wants each knot once with its multiplicity, not repeated as in this list.
    return DistinctKnots(knots);
  }
};

// The header of a spline, and what stands behind it.
struct Spline {
  std::vector<Direction> directions;
  std::vector<double> knots, weights;
  std::vector<gp_Pnt> poles;
  std::vector<std::vector<gp_Pnt2d>> borders;

  // Reads the header first, because the parts behind it are understood by its counts: the number
  // of knots to expect comes from the directions.
  Spline(const File& file, size_t header) {
    const bool is_surface = file.elements()[header].type == Type::SplineSurface;
    Values values(file, file.elements()[header]);
    values.Skip(4);
    for (int i = 0; i < (is_surface ? 2 : 1); ++i) {
      Direction& direction = directions.emplace_back();
      const int flags = values.Byte();
      // The low four bits hold the degree less one, so 2 means a cubic; the highest bit marks a
      // closed direction.
      direction.degree = (flags & 15) + 1, direction.is_closed = flags & 0x80;
      values.Byte();
      direction.poles = values.Short(), direction.written_knots = values.Short();
      if (is_surface) values.Short();
      if (direction.poles < 2 || (!direction.is_closed && direction.poles <= static_cast<size_t>(direction.degree)))
        throw Unreadable{"poles of a spline"};
    }
    for (size_t i = header + 1; i < file.EndOf(header); ++i) ReadPart(file, file.elements()[i]);
    const size_t count = directions[0].poles * (is_surface ? directions[1].poles : 1);
    // Checked once here, so that the loops that fill the arrays of curves and surfaces can index
    // poles and weights without asking again.
    if (poles.size() != count || (!weights.empty() && weights.size() != count)) throw Unreadable{"poles of a spline"};
  }

  DistinctKnots KnotsOf(size_t direction) const {
    std::span<const double> written = knots;
    // The knots of both directions stand in one list, those of the first in front. The minimum
    // keeps the span within the list when fewer were read than the header promised; Knots then
    // fills up with even ones.
    if (direction == 1) written = written.subspan(std::min(directions[0].written_knots, written.size()));
    return directions[direction].Knots(written.first(std::min(directions[direction].written_knots, written.size())));
  }

 private:
  // Called for each component in the order of the file, and that order matters: weights are read
  // until there are as many as poles so far, so every row of weights has to follow its row of
  // poles.
  void ReadPart(const File& file, const Element& element) {
    Values values(file, element);
    if (element.type == Type::Knots) {
      size_t count = 0;
      for (const Direction& direction : directions) count += direction.written_knots;
      while (knots.size() < count) knots.push_back(values.Long() / kOne);
    } else if (element.type == Type::Weights) {
      while (weights.size() < poles.size()) weights.push_back(values.Long() / kOne);
    } else if (element.type == Type::Poles) {
      const std::vector<gp_Pnt> row = PointsOf(file, element);
      poles.insert(poles.end(), row.begin(), row.end());
    } else if (element.type == Type::Border) {
      const auto number = static_cast<size_t>(values.Short());  // several elements may have the same
      // A border that goes on in the next element repeats its number and is continued; a new
      // number starts a new one. The test for an empty list is needed as the first number may
      // equal the initial one.
      if (borders.empty() || number != last_border_) borders.emplace_back();
      last_border_ = number;
      for (int count = values.Short(); count > 0; --count) {
        const double u = values.Long() / kOne;
        borders.back().emplace_back(u, values.Long() / kOne);
      }
    }
  }
  size_t last_border_ = 0;
};

Handle(Geom_Curve) SplineCurveOf(const File& file, size_t header) {
  const Spline spline(file, header);
  const int count = static_cast<int>(spline.poles.size());
  TColgp_Array1OfPnt poles(1, count);
  TColStd_Array1OfReal weights(1, count);
  // Curves without weights get 1 for each pole, which makes the rational form equal to the plain
  // one.
  for (int i = 0; i < count; ++i)
    poles(i + 1) = spline.poles[i], weights(i + 1) = spline.weights.empty() ? 1 : spline.weights[i];
  const DistinctKnots knots = spline.KnotsOf(0);
  return new Geom_BSplineCurve(poles, weights, knots.Values(), knots.Multiplicities(), spline.directions[0].degree,
                               spline.directions[0].is_closed);
}

// Within the border, or around it when that is a hole.
TopoDS_Face Trimmed(const Handle(Geom_Surface)& surface, const std::vector<std::vector<gp_Pnt2d>>& borders,
                    bool are_holes) {
  // This face has the natural edges of the surface as its outer border, which is right as it
  // stands when no other border is given.
  BRepBuilderAPI_MakeFace maker(surface, Precision::Confusion());
  if (!maker.IsDone()) throw Unreadable{"surface without borders"};
  if (borders.empty()) return maker.Face();
  TopoDS_Face face = maker.Face();
  // Replaces it by a face on the same surface without any wire, so that the borders added below
  // bound it. For holes the natural edges stay and the borders are cut from within.
  if (!are_holes) BRep_Builder().MakeFace(face, surface, Precision::Confusion());
  for (const std::vector<gp_Pnt2d>& border : borders) {
    BRepBuilderAPI_MakeWire wire;
    for (size_t i = 0; i < border.size(); ++i) {
      // The last corner is joined to the first by the remainder. If the file repeats the first
      // corner at the end, that side has no length and is skipped like other equal neighbours.
      const gp_Pnt2d &from = border[i], &to = border[(i + 1) % border.size()];
      if (from.Distance(to) < 1e-8) continue;
      wire.Add(BRepBuilderAPI_MakeEdge(GCE2d_MakeSegment(from, to).Value(), surface));
    }
    // Catches a border without any usable side too, since no edge was added to the wire then.
    if (!wire.IsDone()) throw Unreadable{"border of a surface"};
    BRep_Builder().Add(face, wire.Wire());
  }
  // The edges were made from lines in the parameters of the surface and have no curves in space
  // yet.
  BRepLib::BuildCurves3d(face);
  ShapeFix_Face fix(face);
  // Borders may be drawn either way round; this turns the wires so that the face lies on the
  // proper side of them.
  fix.FixOrientation();
  return fix.Face();
}

TopoDS_Shape SplineSurfaceOf(const File& file, size_t header) {
  const Spline spline(file, header);
  // The first direction runs along a row, the second from row to row. With 4 columns the pole at 5
  // has u = 1 and v = 1 and goes to (2, 2), as the arrays count from 1.
  const int rows = static_cast<int>(spline.directions[1].poles), columns = static_cast<int>(spline.directions[0].poles);
  TColgp_Array2OfPnt poles(1, columns, 1, rows);
  TColStd_Array2OfReal weights(1, columns, 1, rows);
  for (int v = 0; v < rows; ++v)
    for (int u = 0; u < columns; ++u) {
      const size_t i = static_cast<size_t>(v) * columns + u;
      poles(u + 1, v + 1) = spline.poles[i];
      weights(u + 1, v + 1) = spline.weights.empty() ? 1 : spline.weights[i];
    }
  const DistinctKnots u = spline.KnotsOf(0), v = spline.KnotsOf(1);
  const Handle(Geom_Surface) surface = new Geom_BSplineSurface(
      poles, weights, u.Values(), v.Values(), u.Multiplicities(), v.Multiplicities(), spline.directions[0].degree,
      spline.directions[1].degree, spline.directions[0].is_closed, spline.directions[1].is_closed);
  return Trimmed(surface, spline.borders, !file.elements()[header].IsHole());
}

// --- bodies

TopoDS_Wire WireOf(const Curves& parts, double resolution) {
  // Needs at least one curve, in drawing order and with each one starting where the last one
  // ended.
  const gp_Pnt first = StartOf(parts.front()), last = EndOf(parts.back());
  const bool is_closed = first.Distance(last) < 4 * resolution;
  BRep_Builder builder;
  TopoDS_Wire wire;
  builder.MakeWire(wire);
  const TopoDS_Vertex start = MakeVertex(first);
  TopoDS_Vertex from = start;
  for (size_t i = 0; i < parts.size(); ++i) {
    // A closed wire ends on the very vertex it began with: OCCT takes edges as connected when they
    // share a vertex, not when two lie at the same place.
    const TopoDS_Vertex to = is_closed && i + 1 == parts.size() ? start : MakeVertex(EndOf(parts[i]));
    if (i > 0 && BRep_Tool::Pnt(from).Distance(StartOf(parts[i])) > 4 * resolution) throw Unreadable{"gap in a line"};
    // The vertex sits at the end of one curve and also serves the start of the next, so its
    // tolerance has to cover the gap allowed above.
    builder.UpdateVertex(from, std::max(Precision::Confusion(), 4 * resolution));
    builder.Add(wire, MakeWholeEdge(parts[i], from, to));
    from = to;
  }
  wire.Closed(is_closed);
  return wire;
}

// A line that was drawn along others, or around an axis.
class SweptBody {
 public:
  // Sorts the components by class: those of class 0 make up the profiles, the others are helper
  // lines between them, of which just the arcs are of use.
  SweptBody(const File& file, size_t header) : resolution_(file.resolution()) {
    const Element& element = file.elements()[header];
    is_solid_ = element.type == Type::Solid;
    Values values(file, element);
    values.Skip(5);
    const int parts = values.Byte() + 1;  // of each profile
    int count = 0;
    for (size_t i = header + 1; i < file.EndOf(header); ++i) {
      const Element& component = file.elements()[i];
      if (component.Class() != 0) {
        // An arc counts only once a further profile has begun, and one for each step from profile
        // to profile. With two profiles the first arc behind the second is kept and the rest are
        // ignored.
        if (component.type == Type::Arc && arcs_.size() + 1 < profiles_.size()) arcs_.emplace_back(file, component);
        continue;
      }
      // With 2 parts for each profile, components 0 and 1 go into the first one, 2 and 3 into the
      // second.
      if (count++ % parts == 0) profiles_.emplace_back();
      const Curves curves = CurvesOf(file, i, true);
      profiles_.back().insert(profiles_.back().end(), curves.begin(), curves.end());
    }
    if (profiles_.empty()) throw Unreadable{"body without profiles"};
  }

  // Tries the exact ways first: one profile is just a face, an arc for each step means a
  // revolution, two equal profiles an extrusion. Whatever remains is spanned by ruled surfaces.
  TopoDS_Shape Make() const {
    const Curves& profile = profiles_[0];
    const bool is_flat = is_solid_ || profiles_.size() == 1;
    // Sweeping a face gives a solid and sweeping a wire gives an open shell, so this choice
    // decides which one comes out.
    const auto base = [&] { return is_flat ? FlatFace(profile, resolution_) : WireOf(profile, resolution_); };
    if (profiles_.size() == 1) return base();
    if (arcs_.size() + 1 == profiles_.size()) {
      double way = 0;
      // The sweeps add up over all steps: two arcs of 180 degrees give one full turn around the
      // axis of the first. A negative sum turns around the reversed axis, as the angle handed on
      // is positive.
      for (const ArcValues& arc : arcs_) way += arc.sweep;
      const gp_Ax1 axis(arcs_[0].axes.Location(), arcs_[0].axes.Direction());
      return BRepPrimAPI_MakeRevol(base(), way < 0 ? axis.Reversed() : axis, std::min(std::abs(way), kTurn)).Shape();
    }
    if (const std::optional<gp_Vec> way = Way()) return BRepPrimAPI_MakePrism(base(), *way).Shape();
    BRepOffsetAPI_ThruSections between(is_solid_, true, 4 * resolution_);
    // Keeps OCCT from rearranging the wires to fit each other; their edges are paired in the order
    // in which the file has them.
    between.CheckCompatibility(false);
    for (const Curves& each : profiles_) between.AddWire(WireOf(each, resolution_));
    between.Build();
    return between.Shape();
  }

 private:
  // From the first profile to the last, when all are the same.
  std::optional<gp_Vec> Way() const {
    // The step between the two starting points is the candidate; it holds if it also carries the
    // middle and the end of every curve to its partner. The middle is needed because arcs with the
    // same ends can bulge differently.
    const gp_Vec way(StartOf(profiles_.front()[0]), StartOf(profiles_.back()[0]));
    const Curves &first = profiles_.front(), &last = profiles_.back();
    if (profiles_.size() != 2 || first.size() != last.size()) return {};
    for (size_t i = 0; i < first.size(); ++i)
      for (const double share : {0.5, 1.}) {
        const auto at = [&](const Handle(Geom_Curve)& curve) {
          return curve->Value(curve->FirstParameter() + share * (curve->LastParameter() - curve->FirstParameter()));
        };
        if (at(first[i]).Translated(way).Distance(at(last[i])) > 4 * resolution_) return {};
      }
    return way;
  }

  const double resolution_;
  bool is_solid_;
  std::vector<Curves> profiles_;
  std::vector<ArcValues> arcs_;  // from each profile to the next
};

TopoDS_Shape ConeOf(const File& file, const Element& element) {
  Values values(file, element);
  // An open one gets its side alone, without the discs at the ends.
  const bool is_open = values.Short() & 0x8000;
  values.Skip(16);
  const gp_Pnt from = values.RealPoint();
  const double first = values.Length();
  const gp_Pnt to = values.RealPoint();
  const double last = values.Length(), height = from.Distance(to);
  // One radius may be zero, which gives a tip, but not both. The form with the negation also
  // refuses values that aren't numbers.
  if (!(height > 1e-9 && first >= 0 && last >= 0 && first + last > 1e-9)) throw Unreadable{"cone without size"};
  const gp_Ax2 axes(from, gp_Vec(from, to));
  // A cone needs an angle between its side and its axis, so nearly equal radii make a cylinder.
  // The limit grows with the size: at radii around 100 it is 2e-7.
  if (std::abs(first - last) < 1e-9 * (first + last)) {
    BRepPrimAPI_MakeCylinder cylinder(axes, first, height);
    return is_open ? cylinder.Cylinder().LateralFace() : cylinder.Shape();
  }
  BRepPrimAPI_MakeCone cone(axes, first, last, height);
  return is_open ? cone.Cone().LateralFace() : cone.Shape();
}

}  // namespace

std::vector<gp_Pnt> PointsOf(const File& file, const Element& element) {
  Values values(file, element);
  std::vector<gp_Pnt> points;
  // A line has no count in front of its two points; the others begin with one. A count beyond the
  // data ends in Unreadable from Values.
  size_t count = element.type == Type::Line ? 2 : values.Short();
  for (; count > 0; --count) points.push_back(values.Point());
  return points;
}

// With in_pieces each straight side is a curve of its own, as faces and swept bodies need it;
// without it a line with several corners comes back as one polyline.
Curves CurvesOf(const File& file, size_t at, bool in_pieces) {
  const Element& element = file.elements()[at];
  switch (element.type) {
    case Type::Line:
    case Type::LineString:
    case Type::Shape:
    case Type::PointString: {
      const std::vector<gp_Pnt> points = PointsOf(file, element);
      if (!in_pieces && points.size() > 2) return {MakePolyline(points)};
      Curves pieces;
      for (size_t i = 0; i + 1 < points.size(); ++i)
        if (points[i].Distance(points[i + 1]) > 1e-9) pieces.push_back(Segment(points[i], points[i + 1]));
      if (pieces.empty()) throw Unreadable{"line without length"};
      return pieces;
    }
    case Type::Curve:
      return {SmoothCurve(PointsOf(file, element))};
    case Type::Ellipse:
    case Type::Arc:
      return {ArcValues(file, element).MakeCurve()};
    case Type::SplineCurve:
      return {SplineCurveOf(file, at)};
    case Type::Chain:
    case Type::ComplexShape: {
      Curves parts;
      // Moves on by whole elements, since a spline curve in a chain has components of its own. The
      // maximum makes sure that each round advances.
      for (size_t i = at + 1; i < file.EndOf(at); i = std::max(file.EndOf(i), i + 1)) {
        const int part = file.elements()[i].type;
        // Also keeps the recursion to a single level.
        if (part == Type::Chain || part == Type::ComplexShape) throw Unreadable{"chain of chains"};
        const Curves curves = CurvesOf(file, i, in_pieces);
        parts.insert(parts.end(), curves.begin(), curves.end());
      }
      return parts;
    }
    default:
      throw Unreadable{"no line"};
  }
}

TopoDS_Shape FlatFace(const Curves& border, double resolution) {
  // Corners miss their plane by the rounding of their coordinates.
  gp_XYZ normal, middle;
  // Four places on each curve, without its end, which is the start of the next. A circle drawn as
  // one curve thus still gives four corners to find a plane from.
  std::vector<gp_Pnt> samples;
  for (const Handle(Geom_Curve)& curve : border)
    for (int i = 0; i < 4; ++i)
      samples.push_back(
          curve->Value(curve->FirstParameter() + i * (curve->LastParameter() - curve->FirstParameter()) / 4));
  for (size_t i = 0; i < samples.size(); ++i) {
    // Sums up the triangles seen from the first sample, which gives a normal of twice the enclosed
    // area: (0, 0, 2) for a unit square drawn counterclockwise. Its direction follows that of the
    // border. A border without area leaves nearly nothing and is refused below.
    normal += (samples[i].XYZ() - samples[0].XYZ()).Crossed(samples[(i + 1) % samples.size()].XYZ() - samples[0].XYZ());
    middle += samples[i].XYZ() / static_cast<double>(samples.size());
  }
  if (normal.Modulus() < 1e-12) throw Unreadable{"area without size"};
  // Laid through the mean of the samples, so that rounding errors spread to both sides instead of
  // hanging on one corner.
  const gp_Pln plane(middle, normal);
  for (const gp_Pnt& sample : samples)
    if (plane.Distance(sample) > 4 * resolution) throw Unreadable{"area that isn't flat"};
  return Complete(MakeFace(new Geom_Plane(plane), {LoopOf(border)}), 4 * resolution).shape;
}

// Expects one of the four types that AddShown sends here; whatever is neither a cone nor a spline
// surface is read as a swept body.
TopoDS_Shape BodyOf(const File& file, size_t at) {
  const Element& element = file.elements()[at];
  if (element.type == Type::Cone) return ConeOf(file, element);
  if (element.type == Type::SplineSurface) return SplineSurfaceOf(file, at);
  return SweptBody(file, at).Make();
}

}  // namespace kvn::kernel::dgn
