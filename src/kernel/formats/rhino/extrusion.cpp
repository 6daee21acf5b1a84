/*
 * Builds a Brep from a profile that is swept along a straight line. The constructor of the class
 * does all the work: it reads the record, splits the profile at its corners, works out a
 * coordinate system for each end, and sorts the pieces into loops. Walls for each loop are added
 * first, since they create the edges; caps then refer to those edges by index. A loop that doesn't
 * close leaves the body open, without caps.
 */
#include "kernel/formats/rhino/extrusion.h"

#include <GeomConvert.hxx>
#include <GeomConvert_BSplineCurveKnotSplitting.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>

namespace kvn::kernel::rhino {
namespace {

// Borders of faces are smooth, so that the walls on them are.
Pieces SplitAtCorners(const Pieces& pieces) {
  Pieces smooth;
  for (const CurvePiece& piece : pieces) {
    const auto spline = Handle(Geom_BSplineCurve)::DownCast(piece.curve);
    if (spline.IsNull()) {
      smooth.push_back(piece);
      continue;
    }
    // Splits where the first derivative may jump. The split values are indices of knots and
    // include both ends of the spline, so n of them bound n - 1 parts. Clamping each part to the
    // range of the piece leaves those outside it with no positive length, and they are dropped
    // below.
    const GeomConvert_BSplineCurveKnotSplitting splitting(spline, 1);
    for (int i = 1; i < splitting.NbSplits(); ++i) {
      CurvePiece part = piece;
      part.range = {std::max(spline->Knot(splitting.SplitValue(i)), piece.range.min),
                    std::min(spline->Knot(splitting.SplitValue(i + 1)), piece.range.max)};
      if (!(part.range.Length() > 0)) continue;
      const gp_Pnt start = part.Start(), end = part.End();
      // Between two such knots a spline of degree 1 is straight. A Geom_Line has its distance as
      // parameter, so the range has to start again at 0.
      if (spline->Degree() == 1) {
        if (!(start.Distance(end) > 1e-12)) continue;
        part.curve = new Geom_Line(start, gp_Vec(start, end)), part.range = {0, start.Distance(end)};
      }
      smooth.push_back(part);
    }
  }
  return smooth;
}

// Several profiles come as one curve, each behind the other.
std::vector<Pieces> LoopsOf(const Pieces& pieces, bool are_several) {
  std::vector<Pieces> loops;
  bool is_closed = true;
  for (const CurvePiece& piece : pieces) {
    if (is_closed) loops.emplace_back();
    loops.back().push_back(piece);
    const gp_Pnt start = loops.back().front().Start();
    // The next piece opens a new loop once this one ends where its loop began. The tolerance grows
    // with the distance from the origin, as rounding does. With a single profile this stays false,
    // and all pieces form one loop.
    is_closed = are_several && start.Distance(piece.End()) <= 1e-9 * (1 + start.XYZ().Modulus());
  }
  return loops;
}

// In the plane of the profile, positive when the loop runs counterclockwise.
double AreaOf(const Pieces& loop) {
  constexpr int kSamples = 16;
  double area = 0;
  // Starting from the end of the loop closes the polygon of samples. For the unit square from (0,
  // 0) by (1, 0) and (1, 1) to (0, 1), the terms add up to 0.5 + 0.5 = 1; the other way round they
  // give -1.
  gp_Pnt last = loop.back().End();
  for (const CurvePiece& piece : loop)
    for (int i = 0; i <= kSamples; ++i) {
      const gp_Pnt next = piece.curve->Value(piece.range.min + piece.range.Length() * i / kSamples);
      area += (last.X() * next.Y() - next.X() * last.Y()) / 2;
      last = next;
    }
  return area;
}

class Extrusion {
 public:
  explicit Extrusion(Chunk& from) {
    Version version;
    Chunk data = from.Next(version);
    Record record = ReadRecord(data);
    const Pieces profile = SplitAtCorners(ReadCurve(record));
    const Vec3 start = data.Point(), end = data.Point();
    const Interval part = data.Range();
    const Vec3 up = data.Point(), way = end - start;
    // Values in braces are evaluated from left to right, so the flags and the points below are
    // read in the order of the file.
    const bool is_cut[2] = {data.Flag(), data.Flag()};
    const Vec3 cuts[2] = {data.Point(), data.Point()};
    data.Pass(2 * sizeof(double) + 1);
    // Older minor versions store neither the count nor the caps: they have one profile and are
    // capped on both ends.
    const int count = version.minor >= 1 ? data.Whole() : 1;
    bool has_cap[2] = {true, true};
    if (version.minor >= 2) has_cap[0] = data.Flag(), has_cap[1] = data.Flag();

    direction_ = Normalized(way);
    // Takes away what up has along the direction, so that y is square to it. If nothing is left,
    // the profile has no defined orientation, and the record is refused.
    const Vec3 y = Normalized(up - direction_ * Dot(up, direction_));
    if (profile.empty() || direction_ == Vec3() || y == Vec3() || !(part.Length() > 0))
      throw Unreadable{"an extrusion without length"};
    // The part is a fraction of the way: with a way of length 10 and a part from 0.25 to 0.75, the
    // ends lie at 2.5 and 7.5 and the length is 5.
    length_ = Length(way) * part.Length();
    for (int k = 0; k < 2; ++k) {
      ends_[k].axes = {start + way * (k ? part.max : part.min), Cross(y, direction_), y};
      // A cut that isn't square moves each point along the way.
      if (is_cut[k] && cuts[k].z > 1e-6) ends_[k].slope = {-cuts[k].x / cuts[k].z, -cuts[k].y / cuts[k].z};
    }
    for (const Pieces& loop : LoopsOf(profile, count > 1)) AddWalls(loop);
    // Caps need the edges and walls_ that AddWalls has filled, and is_closed_ is final only after
    // the last loop.
    for (int k = 0; k < 2; ++k)
      if (has_cap[k] && is_closed_) AddCap(k);
  }

  Brep brep;

 private:
  struct End {
    Placement axes;
    // Shift along the direction for each unit of x and y in the profile. It follows from the plane
    // through the origin of the end: a normal of (0.6, 0, 0.8) gives -0.75 for x.
    Vec2 slope;
    bool IsSquare() const { return slope == Vec2(); }
  };

  gp_Pnt Placed(const End& end, const gp_Pnt& p) const {
    const Vec3 at = end.axes.origin + end.axes.x * p.X() + end.axes.y * p.Y() +
                    direction_ * (end.slope.x * p.X() + end.slope.y * p.Y());
    return ToPoint(at);
  }

  CurvePiece Placed(const End& end, const CurvePiece& piece) const {
    // A line stays a line on a sloping end too, but its length may change, so it is built anew
    // from its placed ends.
    if (piece.curve->IsKind(STANDARD_TYPE(Geom_Line))) {
      const gp_Pnt from = Placed(end, piece.Start()), to = Placed(end, piece.End());
      return {new Geom_Line(from, gp_Vec(from, to)), {0, from.Distance(to)}, piece.share};
    }
    if (end.IsSquare()) {
      gp_Trsf placement;
      // Turns coordinates within the axes of the end into those of the space. This is a rigid
      // motion, so the range stays valid.
      placement.SetTransformation(ToAxes(end.axes), gp_Ax3());
      return {Handle(Geom_Curve)::DownCast(piece.curve->Transformed(placement)), piece.range, piece.share};
    }
    // A slope shears the curve, and a circle wouldn't stay one. Splines follow such an affine map
    // exactly when their poles are moved, with the weights unchanged. The conversion may change
    // the parameter, so the range is taken from the spline.
    const Handle(Geom_BSplineCurve) spline =
        GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(piece.curve, piece.range.min, piece.range.max));
    for (int i = 1; i <= spline->NbPoles(); ++i) spline->SetPole(i, Placed(end, spline->Pole(i)));
    return {Handle(Geom_Curve)(spline), {spline->FirstParameter(), spline->LastParameter()}, piece.share};
  }

  void AddWalls(const Pieces& loop) {
    const auto first = static_cast<int>(brep.edges.size()), count = static_cast<int>(loop.size());
    const gp_Pnt start = loop.front().Start();
    const bool is_closed = start.Distance(loop.back().End()) <= 1e-6 * (1 + start.XYZ().Modulus());
    is_closed_ &= is_closed;
    // The first loop is the outline and should run counterclockwise, later ones are holes and
    // should run clockwise. A loop that does otherwise is marked and not rebuilt; its walls and
    // the caps turn their sense instead.
    const bool is_hole = !walls_.empty(), runs_backwards = is_closed && (AreaOf(loop) < 0) != is_hole;
    walls_.push_back({first, count, runs_backwards});

    // For each piece its two copies, then the lines between their ends.
    for (const CurvePiece& piece : loop)
      for (const End& end : ends_) brep.edges.push_back({Placed(end, piece)});
    // A closed loop of 4 pieces has 4 corners, an open one has 5, the last being the end of its
    // last piece.
    for (int i = 0; i <= count - is_closed; ++i) {
      const gp_Pnt corner = i < count ? loop[i].Start() : loop[i - 1].End();
      const gp_Pnt from = Placed(ends_[0], corner), to = Placed(ends_[1], corner);
      if (!(from.Distance(to) > 1e-12)) throw Unreadable{"an extrusion without length"};
      brep.edges.push_back({{new Geom_Line(from, gp_Vec(from, to)), {0, from.Distance(to)}, {0, 1}}});
    }
    for (int i = 0; i < count; ++i) {
      // Edges of a loop alternate between bottom and top, with the lines behind them. With first =
      // 0 and 4 pieces, the bottoms are 0, 2, 4, 6, the tops 1, 3, 5, 7, and the lines start at 8.
      const int bottom = first + 2 * i, lines = first + 2 * count, next = is_closed ? (i + 1) % count : i + 1;
      const CurvePiece& profile = brep.edges[bottom][0];
      const gp_Dir way(direction_.x, direction_.y, direction_.z);
      const Handle(Geom_Surface) swept = new Geom_SurfaceOfLinearExtrusion(
          new Geom_TrimmedCurve(profile.curve, profile.range.min, profile.range.max), way);
      Brep::Face& face = brep.faces.emplace_back();
      face.surface = static_cast<int>(brep.surfaces.size()), face.is_reversed = runs_backwards;
      // Along the bottom, up at the far corner, back along the top and down again: edges 0, 9, 1,
      // 8 for the first wall of that example.
      face.loops = {{{bottom, false}, {lines + next, false}, {bottom + 1, true}, {lines + i, true}}};
      // The false limits the second parameter, the one along the direction, and not the one along
      // the profile.
      brep.surfaces.push_back(FileSurface{new Geom_RectangularTrimmedSurface(swept, 0, length_, false)});
    }
  }

  // Planes on both ends look along the way.
  void AddCap(int end) {
    const auto& [axes, slope] = ends_[end];
    // Tilts both axes by the slope, just as Placed moves the points, so that the plane contains
    // the edges of this end. Tilted axes needn't be square to each other, hence the correction of
    // y.
    const Vec3 x = Normalized(axes.x + direction_ * slope.x), y = axes.y + direction_ * slope.y;
    const Placement plane{axes.origin, x, Normalized(y - x * Dot(x, y))};
    Brep::Face& face = brep.faces.emplace_back();
    face.surface = static_cast<int>(brep.surfaces.size()), face.is_reversed = end == 0;
    for (const auto& [first, count, runs_backwards] : walls_) {
      auto& loop = face.loops.emplace_back();
      // The indices follow the layout made in AddWalls, with end choosing bottom or top. A
      // backward loop of 4 from edge 0 gives 7, 5, 3, 1 on the top.
      for (int i = 0; i < count; ++i)
        loop.push_back({first + 2 * (runs_backwards ? count - 1 - i : i) + end, runs_backwards});
    }
    brep.surfaces.push_back(FileSurface{new Geom_Plane(ToAxes(plane))});
  }

  struct Walls {
    int first, count;  // edges
    bool runs_backwards;
  };
  Vec3 direction_;
  double length_ = 0;
  End ends_[2];
  std::vector<Walls> walls_;
  bool is_closed_ = true;
};

}  // namespace

Brep ReadExtrusion(Chunk& from) { return Extrusion(from).brep; }

}  // namespace kvn::kernel::rhino
