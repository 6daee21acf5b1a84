/*
 * Sums up area, volume and their first and second moments over a face by integrals along its
 * borders. The borders are first collected loop by loop and their gaps closed; then each border
 * point adds an inner integral across the surface, from a fixed line of one parameter up to that
 * point. What lies outside the face cancels out between the borders, so the loops must be closed.
 * All integrals are split at breaks of the surface, because the Gauss rule needs smooth stretches.
 * Sums are kept relative to a reference point until Finish turns them into mass, center and
 * moments about the center.
 */
#include "kernel/engines/face_integral.h"

#include <BRep_Tool.hxx>
#include <BndLib_Add2dCurve.hxx>
#include <Bnd_Box2d.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2d_Line.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetCurve.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <cmath>
#include <math.hxx>
#include <numbers>
#include <numeric>

#include "kernel/geometry/error.h"
#include "kernel/geometry/quick_surface.h"

namespace kvn::kernel {
namespace {

// With so many points an integral is exact for polynomials of nearly twice the degree.
class Gauss {
 public:
  explicit Gauss(int points) : places_(1, points), weights_(1, points) {
    math::GaussPoints(points, places_), math::GaussWeights(points, weights_);
  }
  template <class Function>
  void Over(double begin, double end, const Function& function) const {
    // The rule is given for -1 to 1 and is stretched here. When end lies before begin the weights
    // turn negative, which the sums rely on.
    const double half = (end - begin) / 2, middle = (begin + end) / 2;
    for (int k = 1; k <= places_.Length(); ++k) function(middle + half * places_(k), half * weights_(k));
  }

 private:
  math_Vector places_, weights_;
};

// Between its breaks a curve or surface is smooth, and doesn't turn far.
using Breaks = std::vector<double>;

// As far as the range goes, again in each period.
Breaks Repeated(const Breaks& breaks, double period, Interval range) {
  constexpr double kMostTurns = 1e5;
  // Each period adds its breaks to the list, so its length must have a bound. The negated test
  // also refuses a range that isn't a number.
  if (!(range.Length() < kMostTurns * period)) throw GeometryError("A face without end can't be measured");
  Breaks all;
  // Starts at the last whole period at or before the range. With a single break at 0, a period of
  // 0.785 and a range from 1 to 2 this gives 0.785 and 1.57.
  for (double turn = std::floor((range.min - breaks[0]) / period) * period; breaks[0] + turn < range.max;
       turn += period)
    for (const double at : breaks) all.push_back(at + turn);
  return all;
}

Breaks BreaksOf(const Handle(Geom_Curve)& curve, Interval range) {
  // A trimmed or offset curve keeps the parameter of the one it is made from, so the breaks are
  // the same.
  if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(curve)) return BreaksOf(trimmed->BasisCurve(), range);
  if (const auto offset = Handle(Geom_OffsetCurve)::DownCast(curve)) return BreaksOf(offset->BasisCurve(), range);
  Breaks breaks;
  if (const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve)) {
    for (int i = 1; i <= spline->NbKnots(); ++i) breaks.push_back(spline->Knot(i));
    return spline->IsPeriodic() ? Repeated(breaks, spline->Period(), range) : breaks;
  }
  constexpr int kPieces = 8;
  // Other curves get equal parts: a range from 0 to 16 is cut at 2, 4 and so on up to 14.
  for (int i = 1; i < kPieces; ++i) breaks.push_back(range.min + range.Length() * i / kPieces);
  return breaks;
}

// The breaks along u for k = 0 and along v for k = 1, within the range that the borders reach.
Breaks BreaksOf(const Handle(Geom_Surface)& surface, int k, Interval range) {
  if (const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface))
    return BreaksOf(trimmed->BasisSurface(), k, range);
  if (const auto offset = Handle(Geom_OffsetSurface)::DownCast(surface))
    return BreaksOf(offset->BasisSurface(), k, range);
  // An extrusion has its profile along u, a surface of revolution along v. In that direction the
  // breaks are those of the profile curve.
  const int profile = surface->IsKind(STANDARD_TYPE(Geom_SurfaceOfLinearExtrusion)) ? 0 : 1;
  if (const auto swept = Handle(Geom_SweptSurface)::DownCast(surface); !swept.IsNull() && k == profile)
    return BreaksOf(swept->BasisCurve(), range);
  const bool is_periodic = k == 0 ? surface->IsUPeriodic() : surface->IsVPeriodic();
  if (const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface)) {
    Breaks breaks;
    const int count = k == 0 ? spline->NbUKnots() : spline->NbVKnots();
    for (int i = 1; i <= count; ++i) breaks.push_back(k == 0 ? spline->UKnot(i) : spline->VKnot(i));
    return is_periodic ? Repeated(breaks, breaks.back() - breaks[0], range) : breaks;
  }
  // The v of a sphere is an angle too, although it has no period. Angles are cut every 45 degrees;
  // straight directions need no breaks.
  const bool is_angle = is_periodic || surface->IsKind(STANDARD_TYPE(Geom_SphericalSurface));
  return is_angle ? Repeated({0}, std::numbers::pi / 4, range) : Breaks();
}

// Splines of few pieces may turn far within each.
Breaks InSmallPieces(Breaks breaks) {
  constexpr size_t kEnough = 9;
  // Each round halves all the pieces: 2 breaks become 3, 5 and then 9. Fewer than 2 enclose no
  // piece and stay as they are.
  while (breaks.size() > 1 && breaks.size() < kEnough) {
    const size_t known = breaks.size();
    for (size_t i = 1; i < known; ++i) breaks.push_back(std::midpoint(breaks[i - 1], breaks[i]));
    std::ranges::sort(breaks);
  }
  return breaks;
}

// Calls function(begin, end) for one stretch without breaks after the other.
template <class Function>
void ForEachPiece(const Breaks& breaks, double from, double to, const Function& function) {
  // Just the breaks strictly between both ends, which needs them sorted. Going from 2.5 down to
  // 0.5 with breaks at 1, 2 and 3, the calls are (2.5, 2), (2, 1) and (1, 0.5).
  const auto low = std::ranges::upper_bound(breaks, std::min(from, to));
  const auto high = std::lower_bound(low, breaks.end(), std::max(from, to));
  const auto go_to = [&](double at) {
    // Equal breaks, such as the end of one period and the start of the next, give no empty
    // stretch.
    if (at != from) function(from, at);
    from = at;
  };
  if (from < to) std::for_each(low, high, go_to);
  else std::for_each(std::reverse_iterator(high), std::reverse_iterator(low), go_to);
  go_to(to);
}

// Sums along the borders of a face all that lies between them and a line of one parameter.
class FaceIntegral {
 public:
  FaceIntegral(const TopoDS_Face& face, int points);
  void AddTo(Vec3 reference, MomentSum& surface, MomentSum* volume) const;

 private:
  struct Border {
    Geom2dAdaptor_Curve curve;
    bool is_reversed;

    gp_Pnt2d End(bool is_last) const {
      // In the direction of the loop: a reversed border ends at its first parameter.
      return curve.Value(is_last == is_reversed ? curve.FirstParameter() : curve.LastParameter());
    }
  };

  void CloseGaps(const std::vector<TopoDS_Edge>& loop);
  template <class Function>
  void AlongBorders(const Function& function) const;
  std::vector<double> PiecesOf(const Geom2dAdaptor_Curve& curve) const;
  void AddMeetings(const Geom2dAdaptor_Curve& curve, double begin, double end, std::vector<double>& ends) const;

  // The order of these members matters: quick_ is made from surface_, and is_straight_ needs
  // is_plane_, as does the size of many_.
  const bool is_reversed_;
  const GeomAdaptor_Surface surface_;
  const QuickSurface quick_{surface_};
  const bool is_plane_, is_straight_;  // the latter along v
  const Gauss few_{2}, many_;          // the first are exact where all is straight
  std::vector<Border> borders_;
  Breaks breaks_[2];
  int across_ = 1;    // the parameter along which the inner integrals run
  double start_ = 0;  // of that
};

FaceIntegral::FaceIntegral(const TopoDS_Face& turned_face, int points)
    : is_reversed_(turned_face.Orientation() == TopAbs_REVERSED),
      surface_(BRep_Tool::Surface(turned_face)),
      is_plane_(surface_.GetType() == GeomAbs_Plane),
      is_straight_(is_plane_ || surface_.GetType() == GeomAbs_Cylinder || surface_.GetType() == GeomAbs_Cone ||
                   surface_.GetType() == GeomAbs_SurfaceOfExtrusion),
      many_(is_straight_ ? points + 4 : points) {
  // As the surface looks, or the two curves of a seam would change places.
  const TopoDS_Face face = TopoDS::Face(turned_face.Oriented(TopAbs_FORWARD));
  Bnd_Box2d box;
  for (TopExp_Explorer wires(face, TopAbs_WIRE); wires.More(); wires.Next()) {
    std::vector<TopoDS_Edge> loop;
    for (TopExp_Explorer edges(wires.Current(), TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      const TopAbs_Orientation turned = edge.Orientation();
      double first, last;
      const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, face, first, last);
      // Edges of any other orientation don't part inside from outside.
      if (curve.IsNull() || (turned != TopAbs_FORWARD && turned != TopAbs_REVERSED)) continue;
      borders_.push_back({{curve, first, last}, turned == TopAbs_REVERSED});
      loop.push_back(edge);
      if (!is_plane_) BndLib_Add2dCurve::Add(borders_.back().curve, 0, box);
    }
    if (wires.Current().Orientation() == TopAbs_REVERSED) {
      // The explorer gives the edges in stored order, while a reversed wire is walked the other
      // way. Both lists turn together, since CloseGaps matches them by index.
      std::ranges::reverse(loop);
      std::reverse(borders_.end() - loop.size(), borders_.end());
    }
    CloseGaps(loop);
  }
  // Then AddTo has nothing to walk along and adds 0.
  if (borders_.empty()) return;
  if (!is_plane_) {
    Domain reach;
    box.Get(reach.u.min, reach.v.min, reach.u.max, reach.v.max);
    // A plane has no breaks, hence neither the box nor these are needed for it.
    breaks_[0] = InSmallPieces(BreaksOf(surface_.Surface(), 0, reach.u));
    breaks_[1] = InSmallPieces(BreaksOf(surface_.Surface(), 1, reach.v));
  }
  // The way with fewer pieces: threads have thousands along the other.
  if (!is_straight_ && breaks_[0].size() < breaks_[1].size()) across_ = 0;
  const Geom2dAdaptor_Curve& first = borders_[0].curve;
  // Any line would do, as the loops are closed. One through the border keeps the inner integrals
  // short, and what runs along it adds nothing.
  start_ = first.Value(first.FirstParameter()).Coord(across_ + 1);
}

// Rough edges end beside the next one. A straight piece goes on to it: without, all that lies between the gap and the
// line where the sums begin would be missing.
void FaceIntegral::CloseGaps(const std::vector<TopoDS_Edge>& loop) {
  constexpr double kHair = 1e-8;
  // The borders of this loop are the last ones in the list. Closing pieces go behind them, so the
  // indices below stay right.
  const size_t begin = borders_.size() - loop.size();
  for (size_t i = 0; i < loop.size(); ++i) {
    const size_t next = (i + 1) % loop.size();
    // Without a shared vertex the edges aren't neighbours, and a piece between them would be made
    // up.
    if (!TopExp::LastVertex(loop[i], true).IsSame(TopExp::FirstVertex(loop[next], true))) continue;
    const gp_Pnt2d from = borders_[begin + i].End(true);
    // The remainder takes off whole turns: a gap of 6.29 with a turn of 6.28 is closed by a piece
    // of 0.01.
    gp_Vec2d gap(from, borders_[begin + next].End(false));
    // The border of a closed surface may go on a turn away.
    if (surface_.IsUClosed()) gap.SetX(std::remainder(gap.X(), surface_.LastUParameter() - surface_.FirstUParameter()));
    if (surface_.IsVClosed()) gap.SetY(std::remainder(gap.Y(), surface_.LastVParameter() - surface_.FirstVParameter()));
    if (gap.Magnitude() < kHair) continue;
    // The line has a direction of length 1, so its parameter is the distance and ends at the
    // length of the gap.
    borders_.push_back({{new Geom2d_Line(from, gap), 0, gap.Magnitude()}, false});
  }
}

// Calls function(place, way) for points all along the borders.
template <class Function>
void FaceIntegral::AlongBorders(const Function& function) const {
  for (const auto& [curve, is_reversed] : borders_) {
    const std::vector<double> ends = PiecesOf(curve);
    // On a plane the inner sums of a straight border have at most the third degree along it, and
    // two points are exact for that.
    const Gauss& gauss = is_plane_ && curve.GetType() == GeomAbs_Line ? few_ : many_;
    for (size_t i = 1; i < ends.size(); ++i)
      gauss.Over(ends[i - 1], ends[i], [&](double t, double weight) {
        gp_Pnt2d place;
        gp_Vec2d along;
        curve.D1(t, place, along);
        // The way is the small step along the border that this point stands for, with its weight
        // already in it. A reversed border steps backwards.
        function(place, along * (is_reversed ? -weight : weight));
      });
  }
}

// The ends of pieces on which a border and the surface below it are smooth.
std::vector<double> FaceIntegral::PiecesOf(const Geom2dAdaptor_Curve& curve) const {
  constexpr int kParts = 4;  // at least, of what isn't straight
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  TColStd_Array1OfReal smooth(1, curve.NbIntervals(GeomAbs_CN) + 1);
  curve.Intervals(smooth, GeomAbs_CN);
  // Four smooth stretches or more are taken as they are. A full circle has just one, and is cut
  // into quarters.
  const int parts = curve.GetType() == GeomAbs_Line || smooth.Length() > kParts ? 1 : kParts;
  std::vector<double> ends{first};
  for (int i = smooth.Lower(); i < smooth.Upper(); ++i) {
    // The outermost ones may lie beyond the border.
    const double from = std::clamp(smooth(i), first, last), way = std::clamp(smooth(i + 1), first, last) - from;
    for (int part = 0; part < parts; ++part) {
      const double begin = ends.back(), end = from + way * (part + 1) / parts;
      // The meetings come before the end of the part, so the list stays in order.
      AddMeetings(curve, begin, end, ends);
      ends.push_back(end);
    }
  }
  return ends;
}

// Where a piece of a border passes breaks of the surface.
void FaceIntegral::AddMeetings(const Geom2dAdaptor_Curve& curve, double begin, double end,
                               std::vector<double>& ends) const {
  const size_t known = ends.size();
  if (breaks_[0].empty() && breaks_[1].empty()) return;
  const gp_Pnt2d from = curve.Value(begin), to = curve.Value(end);
  for (int k = 0; k < 2; ++k) {
    // Breaks within a hair of either end are left out, as they would cut off a sliver. When both
    // ends are equal no break fits between, so the division below is never by 0.
    const double a = from.Coord(k + 1), b = to.Coord(k + 1), hair = 1e-9 * std::abs(b - a),
                 high = std::max(a, b) - hair;
    for (auto at = std::ranges::upper_bound(breaks_[k], std::min(a, b) + hair); at != breaks_[k].end() && *at < high;
         ++at) {
      double before = begin, after = end;
      // A line meets the break in proportion: from 0 to 4 a break at 1 is passed after a quarter.
      // Other curves are halved 40 times towards it.
      if (curve.GetType() == GeomAbs_Line) before = begin + (end - begin) * (*at - a) / (b - a);
      else
        for (int i = 0; i < 40; ++i) {
          const double middle = (before + after) / 2;
          ((curve.Value(middle).Coord(k + 1) < *at) == (a < b) ? before : after) = middle;
        }
      ends.push_back(before);
    }
  }
  // Meetings along u and along v were found one after the other, but lie mixed along the border.
  // Earlier ends stay untouched.
  std::sort(ends.begin() + known, ends.end());
}

void FaceIntegral::AddTo(Vec3 reference, MomentSum& surface, MomentSum* volume) const {
  MomentSum area, cone;
  // Along the straight way of a plane, cylinder, cone or extrusion what is summed has at most the
  // third degree, so two points are enough.
  const Gauss& gauss = is_straight_ ? few_ : many_;
  AlongBorders([&](const gp_Pnt2d& place, const gp_Vec2d& way) {
    // This is Green's theorem: inner integrals along u go with steps in v, and those along v with
    // steps in u of the opposite sign.
    const double outer = across_ == 0 ? way.Y() : -way.X(), end = place.Coord(across_ + 1);
    if (outer == 0 || end == start_) return;
    const auto add = [&](double at, double inner) {
      gp_Pnt point;
      gp_Vec u, v;
      quick_.D1(across_ == 0 ? at : place.X(), across_ == 0 ? place.Y() : at, point, u, v);
      const Vec3 p = Vec3{point.X(), point.Y(), point.Z()} - reference;
      const gp_Vec normal = u.Crossed(v);
      // The length of the normal is the area that a unit square of parameters covers here.
      const double weight = outer * inner, size = weight * normal.Magnitude();
      area.mass += size, area.first += p * size, area.AddSquare(p, size);
      if (!volume) return;
      // Six times the volume of the tetrahedron spanned by p and the two tangents, with its sign:
      // negative where the surface faces the reference point.
      const double height = weight * Dot(p, {normal.X(), normal.Y(), normal.Z()});
      // A thin cone from the reference point to the surface grows with the square of the way s.
      // Summing s squared, cubed and to the fourth from 0 to 1 gives 1/3, 1/4 and 1/5.
      cone.mass += height / 3, cone.first += p * (height / 4), cone.AddSquare(p, height / 5);
    };
    ForEachPiece(breaks_[across_], start_, end, [&](double from, double to) { gauss.Over(from, to, add); });
  });
  // An area can't be negative, so its sign tells which way the loops run, and the volume is
  // corrected by it too.
  const double side = area.mass < 0 ? -1 : 1;  // loops may run backwards
  surface.Add(area, side);
  // A reversed face has its outside on the other side, which turns the sign of its volume but not
  // of its area.
  if (volume) volume->Add(cone, is_reversed_ ? -side : side);
}

}  // namespace

void MomentSum::AddSquare(Vec3 p, double mass) {
  // Finish hands these on in the same order, so it must stay that of Moments.
  const double squares[] = {p.x * p.x, p.y * p.y, p.z * p.z, p.x * p.y, p.x * p.z, p.y * p.z};
  for (int i = 0; i < 6; ++i) second[i] += mass * squares[i];
}

void MomentSum::Add(const MomentSum& other, double times) {
  mass += times * other.mass, first += other.first * times;
  for (int i = 0; i < 6; ++i) second[i] += times * other.second[i];
}

Moments MomentSum::Finish(Vec3 reference) const {
  if (mass == 0) return {};
  // Takes off what the whole mass would add if it sat at the center. Masses of 1 at x = 1 and x =
  // 3 have a second moment of 10 and their center at 2, so 10 - 2 * 4 = 2 remains.
  MomentSum about_center = *this;
  const Vec3 center = first * (1 / mass);
  about_center.AddSquare(center, -mass);
  return {mass, center + reference, about_center.second};
}

// All faces that share a sum need the same reference point, and Finish needs it again. Over a
// closed shell the signed cones add up to the volume within.
void AddFace(const TopoDS_Face& face, int points, Vec3 reference, MomentSum& surface, MomentSum* volume) {
  FaceIntegral(face, points).AddTo(reference, surface, volume);
}

}  // namespace kvn::kernel
