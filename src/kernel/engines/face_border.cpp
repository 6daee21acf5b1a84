/*
 * Answers two questions about the border of a face: whether a place in the parameters lies inside
 * it, and which of its points is nearest to a point in space. The constructor walks the loops and
 * takes in each edge twice, as a sampled and boxed curve in space and as pieces in the parameters
 * that run one way in u and v. The pieces are then shared out among strips of height, so that a
 * ray along u meets few of them. Strips and periods come last, since both need the full extent of
 * the pieces.
 */
#include "kernel/engines/face_border.h"

#include <BRep_Tool.hxx>
#include <ElCLib.hxx>
#include <Precision.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>

#include "kernel/object/object.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

Vec2 ToVec(const gp_Pnt2d& p) { return {p.X(), p.Y()}; }
double Distance(Vec2 a, Vec2 b) { return std::hypot(a.x - b.x, a.y - b.y); }

// 0 inside the box, so it is a lower bound for whatever lies in there, which lets NearestTo skip
// whole edges. For a box from 0 to 2 in x, a point at x = 5 is off by 3, and one at x = 1 by 0.
double SquareDistance(const Box& box, Vec3 p) {
  const auto off = [](double t, double min, double max) { return std::max({min - t, t - max, 0.}); };
  const Vec3 d{off(p.x, box.min.x, box.max.x), off(p.y, box.min.y, box.max.y), off(p.z, box.min.z, box.max.z)};
  return Dot(d, d);
}

}  // namespace

FaceBorder::FaceBorder(const TopoDS_Face& given) {
  // A reversed face would turn its edges too, and the two curves of a seam would change places.
  const TopoDS_Face face = TopoDS::Face(given.Oriented(TopAbs_FORWARD));
  for (const TopoDS_Wire& loop : LoopsOf(face)) AddLoop(loop, face);
  Sort();
  // Without restriction to the face, so the periods and ends below are those of the whole surface.
  const BRepAdaptor_Surface surface(face, false);
  const auto length = [](double first, double last) { return Precision::IsInfinite(last - first) ? 0 : last - first; };
  if (surface.IsUPeriodic()) period_.x = surface.UPeriod();
  else if (surface.IsUClosed()) period_.x = length(surface.FirstUParameter(), surface.LastUParameter());
  if (surface.IsVPeriodic()) period_.y = surface.VPeriod();
  else if (surface.IsVClosed()) period_.y = length(surface.FirstVParameter(), surface.LastVParameter());
  constexpr double kMostTurns = 200;  // of threads; damaged files may have any number
  // IsWithin goes through the copies of a point one by one, so the period bounds its work. The
  // negated test also drops a period when the extent isn't a number.
  for (double Vec2::*const k : {&Vec2::x, &Vec2::y})
    if (!(high_.*k - low_.*k < kMostTurns * period_.*k)) period_.*k = 0;
}

// --- in the parameters

void FaceBorder::AddLoop(const TopoDS_Wire& loop, const TopoDS_Face& face) {
  struct Run {
    Vec2 from, to;
  };
  std::vector<Run> runs;
  for (const TopoDS_Edge& edge : CoEdgesOf(loop, face)) {
    AddEdge(edge);
    double first, last;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, face, first, last);
    // Such an edge still counts in space, for NearestTo.
    if (curve.IsNull()) continue;
    curves_.emplace_back(curve, first, last);
    const auto [from, to] = AddCurve(first, last);
    Run& run = runs.emplace_back(Run{from, to});
    if (edge.Orientation() == TopAbs_REVERSED) std::swap(run.from, run.to);
  }
  // Between edges that don't quite meet it goes straight on: only a closed loop parts inside from outside. At seams
  // vertices repeat, and only the parameters tell which edge comes next.
  for (size_t i = 0; i < runs.size(); ++i) {
    // The listed order stands unless a later run starts nearer by more than 1e-7. The one chosen
    // is swapped into the next place, so every run is used once.
    const Vec2 end = runs[i].to;
    if (i + 1 < runs.size()) {
      size_t next = i + 1;
      double nearest = Distance(runs[next].from, end);
      for (size_t j = next + 1; j < runs.size() && nearest > 1e-7; ++j)
        if (const double distance = Distance(runs[j].from, end); distance < nearest - 1e-7)
          nearest = distance, next = j;
      std::swap(runs[i + 1], runs[next]);
    }
    // The last run goes back to the first one. Where the ends already meet, the piece has no
    // height and Sort drops it.
    AddPiece(end, runs[(i + 1) % runs.size()].from, 0, 1, kNoIndex);
  }
}

// Works on the curve that AddLoop has just put at the back of curves_. Returns its ends in the
// direction of the curve; the caller swaps them for a reversed edge.
std::pair<Vec2, Vec2> FaceBorder::AddCurve(double first, double last) {
  const Geom2dAdaptor_Curve& curve = curves_.back();
  const auto number = uint32_t(curves_.size() - 1);
  if (curve.GetType() == GeomAbs_Line) {
    const Vec2 from = ToVec(curve.Value(first)), to = ToVec(curve.Value(last));
    AddPiece(from, to, first, last, kNoIndex);
    return {from, to};
  }
  struct Sample {
    double t;
    Vec2 at, along;
  };
  const auto sample_at = [&](double t) {
    gp_Pnt2d p;
    gp_Vec2d d;
    curve.D1(t, p, d);
    return Sample{t, ToVec(p), {d.X(), d.Y()}};
  };
  const int spans = curve.NbIntervals(GeomAbs_C2);
  TColStd_Array1OfReal ends(1, spans + 1);
  curve.Intervals(ends, GeomAbs_C2);
  // Each smooth span is cut into equal parts: a curve of one span gives 8 parts, one of ten spans
  // gives 40.
  const int parts = spans < 4 ? 8 : 4;
  // Each piece starts from the very sample where the one before it ended, so no rounding can open
  // a gap between them.
  Sample last_sample = sample_at(first);
  const Vec2 start = last_sample.at;
  const auto go_to = [&](const Sample& next) {
    AddPiece(last_sample.at, next.at, last_sample.t, next.t, number);
    last_sample = next;
  };
  for (int span = 1; span <= spans; ++span)
    for (int i = 1; i <= parts; ++i) {
      const Sample next = sample_at(ends(span) + (ends(span + 1) - ends(span)) * i / parts);
      // It is cut where it turns back.
      double turns[2] = {next.t, next.t};
      for (double Vec2::*const k : {&Vec2::x, &Vec2::y}) {
        if (!(last_sample.along.*k * (next.along.*k) < 0)) continue;
        // Halves the range, with low staying on the side where the curve still runs as it did at
        // the start of the part.
        double low = last_sample.t, high = next.t;
        for (int step = 0; step < 50; ++step) {
          const double middle = (low + high) / 2;
          (sample_at(middle).along.*k * (last_sample.along.*k) > 0 ? low : high) = middle;
        }
        turns[k == &Vec2::y] = low;
      }
      // Both may turn within one part, and the cuts must follow the curve.
      std::sort(turns, turns + 2);
      for (const double turn : turns)
        if (turn < next.t) go_to(sample_at(turn));
      go_to(next);
    }
  return {start, last_sample.at};
}

// Also widens low_ and high_, which flat pieces do as well, though Sort removes them later.
void FaceBorder::AddPiece(Vec2 from, Vec2 to, double t_from, double t_to, uint32_t curve) {
  if (!std::isfinite(from.x + from.y + to.x + to.y)) return;
  if (pieces_.empty()) low_ = high_ = from;
  for (const Vec2 p : {from, to}) {
    low_ = {std::min(low_.x, p.x), std::min(low_.y, p.y)};
    high_ = {std::max(high_.x, p.x), std::max(high_.y, p.y)};
  }
  // From here on v grows from one end to the other, but t may fall: t_from can be greater than
  // t_to.
  if (from.y > to.y) std::swap(from, to), std::swap(t_from, t_to);
  pieces_.push_back({from, to, t_from, t_to, curve});
}

void FaceBorder::Sort() {
  std::erase_if(pieces_, [](const Piece& piece) { return piece.from.y == piece.to.y; });  // no ray crosses them
  // Two pieces to a strip on average if each lay in just one: 10 pieces make 5 strips.
  const size_t count = std::clamp<size_t>(pieces_.size() / 2, 1, 64);
  const auto strip_of = [&](double v) {
    // The top edge itself would come out as strip number count, one too many. Pieces left here
    // have some height, so the division is by more than 0.
    return std::min(size_t((v - low_.y) / (high_.y - low_.y) * count), count - 1);
  };
  strips_.assign(count + 1, 0);
  for (const Piece& piece : pieces_)
    for (size_t i = strip_of(piece.from.y); i <= strip_of(piece.to.y); ++i) ++strips_[i + 1];
  // Counts become starts: strip i owns the places from strips_[i] up to strips_[i + 1] in
  // in_strips_. With 2, 3 and 1 pieces the starts are 0, 2, 5 and 6.
  for (size_t i = 0; i < count; ++i) strips_[i + 1] += strips_[i];
  in_strips_.resize(strips_[count]);
  // A copy to write by, as each start moves on while its strip fills.
  std::vector<uint32_t> at = strips_;
  for (uint32_t k = 0; k < pieces_.size(); ++k)
    for (size_t i = strip_of(pieces_[k].from.y); i <= strip_of(pieces_[k].to.y); ++i) in_strips_[at[i]++] = k;
}

bool FaceBorder::Contains(Vec2 uv) const {
  // Without pieces there is nothing to be outside of.
  if (pieces_.empty()) return true;
  if (!std::isfinite(uv.x + uv.y)) return false;
  const Vec2 at = Unrolled(uv);
  if (IsWithin(at)) return true;
  // A rounding step before the seam it would be outside on both sides.
  const Vec2 beside = at + period_ * 1e-9;
  // Without a period nothing has moved, and the first answer stands.
  return beside != at && IsWithin(Unrolled(beside));
}

// By the pieces that a ray along u crosses. Those across a seam count where they were drawn.
bool FaceBorder::IsWithin(Vec2 uv) const {
  if (!(uv.y >= low_.y && uv.y <= high_.y)) return false;
  const size_t count = strips_.size() - 1;
  // A face may reach over more than one period, so each copy of the point up to the far side is
  // tried. Drawn from u = 5 to 15 with a period of 6.28, a point at 5.5 is also looked for at
  // 11.78. It only goes upward, hence Unrolled comes first.
  for (; uv.x <= high_.x; uv.x += period_.x) {
    for (double v = uv.y; v <= high_.y; v += period_.y) {
      const size_t strip = std::min(size_t((v - low_.y) / (high_.y - low_.y) * count), count - 1);
      bool is_inside = false;
      for (uint32_t i = strips_[strip]; i < strips_[strip + 1]; ++i) {
        const Piece& piece = pieces_[in_strips_[i]];
        // An odd number of crossings means inside. The upper end doesn't belong to a piece: where
        // one ends at v = 1 and the next begins there, a ray at 1 counts just the second.
        if (v >= piece.from.y && v < piece.to.y) is_inside ^= IsLeftOf(piece, {uv.x, v});
      }
      if (is_inside) return true;
      if (!(period_.y > 0)) break;
    }
    if (!(period_.x > 0)) break;
  }
  return false;
}

// Closes in from both sides on where the piece passes the height of the point, for as long as that leaves it open.
bool FaceBorder::IsLeftOf(const Piece& piece, Vec2 uv) const {
  double a = piece.t_from, b = piece.t_to;
  Vec2 at_a = piece.from, at_b = piece.to;
  const double share = (uv.y - at_a.y) / (at_b.y - at_a.y), close = 1e-14 * (high_.y - low_.y);
  double t = a + (b - a) * share;
  for (int step = 0; step < 60; ++step) {
    // The piece runs one way in u and v, so what is left of it lies in the box between a and b. A
    // point beside that box is decided without another look at the curve.
    if (uv.x < std::min(at_a.x, at_b.x)) return true;
    if (uv.x >= std::max(at_a.x, at_b.x)) return false;
    // From (0, 0) to (2, 1) a height of 0.25 is passed at u = 0.5, so a point at 0.4 is left of
    // it.
    if (piece.curve == kNoIndex) return uv.x < at_a.x + (at_b.x - at_a.x) * share;
    gp_Pnt2d p;
    gp_Vec2d along;
    curves_[piece.curve].D1(t, p, along);
    const double rise = uv.y - p.Y();
    if (std::abs(rise) <= close) return uv.x < p.X();
    if (rise > 0) a = t, at_a = ToVec(p);
    else b = t, at_b = ToVec(p);
    // A plain Newton step tends to come from one side and would leave the other end of the range
    // where it is. The doubled one overshoots, so that both close in.
    t += rise / along.Y() * (step % 2 ? 1 : 2);  // every other time to its far side
    // Halves the range instead when the step leaves it, or when a flat tangent makes it no number.
    if (!(t > std::min(a, b) && t < std::max(a, b))) t = (a + b) / 2;
  }
  return uv.x < (at_a.x + at_b.x) / 2;
}

// --- in space

void FaceBorder::AddEdge(const TopoDS_Edge& edge) {
  // It has no length in space, just the point where its vertex lies.
  if (BRep_Tool::Degenerated(edge)) {
    tips_.push_back(kernel::ToVec(BRep_Tool::Pnt(TopExp::FirstVertex(edge)).XYZ()));
    return;
  }
  Edge& added = edges_.emplace_back(Edge{BRepAdaptor_Curve(edge), {}, {}, 0, {}, false});
  const double first = added.curve.FirstParameter(), last = added.curve.LastParameter();
  int count = added.curve.GetType() == GeomAbs_Line ? 1 : 16;
  // Threads have a turn every few knots, and each may be the nearest.
  if (added.curve.GetType() == GeomAbs_BSplineCurve) count = std::clamp(added.curve.NbKnots(), count, 1000);
  for (int i = 0; i <= count; ++i) {
    const double t = first + (last - first) * i / count;
    added.samples.emplace_back(t, kernel::ToVec(added.curve.Value(t).XYZ()));
    added.box.Extend(added.samples.back().second);
    if (i > 0 && count > 1)
      added.reach = std::max(added.reach, kernel::Distance(added.samples[i - 1].second, added.samples[i].second));
  }
  // The reach of a line stays 0, so one with any length is never closed.
  added.is_closed = kernel::Distance(added.samples.front().second, added.samples.back().second) <= 1e-3 * added.reach;
  added.ends[0] = added.samples.front().second, added.ends[1] = added.samples.back().second;
  TopoDS_Vertex vertices[2];
  TopExp::Vertices(edge, vertices[0], vertices[1]);
  for (int i = 0; i < 2; ++i) {
    // A vertex may lie off the end of its curve, so the box must hold both.
    if (!vertices[i].IsNull()) added.ends[i] = kernel::ToVec(BRep_Tool::Pnt(vertices[i]).XYZ());
    added.box.Extend(added.ends[i]);
  }
  // Between samples the curve may bulge out of their box. The longest step between two of them is
  // added as a margin.
  added.box.min += Vec3{-added.reach, -added.reach, -added.reach};
  added.box.max += Vec3{added.reach, added.reach, added.reach};
}

std::optional<Vec3> FaceBorder::NearestTo(Vec3 p) const {
  std::optional<Vec3> nearest;
  double best = std::numeric_limits<double>::max();
  const auto offer = [&](Vec3 q) {
    if (const Vec3 d = q - p; Dot(d, d) < best) best = Dot(d, d), nearest = q;
  };
  for (const Vec3 tip : tips_) offer(tip);
  const Edge* first = nullptr;
  // The edge with the nearest box goes first: it likely gives a small distance early, and the loop
  // below can then skip the edges whose boxes are no nearer.
  double least = best;
  for (const Edge& edge : edges_)
    if (const double square = SquareDistance(edge.box, p); square < least) least = square, first = &edge;
  if (first) offer(NearestOn(*first, p));
  for (const Edge& edge : edges_)
    if (&edge != first && SquareDistance(edge.box, p) < best) offer(NearestOn(edge, p));
  return nearest;
}

// Curves may miss the vertices, where neighbours and their meshes meet.
Vec3 FaceBorder::NearestOn(const Edge& edge, Vec3 p) {
  const BRepAdaptor_Curve& curve = edge.curve;
  const Vec3 vertex = edge.ends[kernel::Distance(edge.ends[1], p) < kernel::Distance(edge.ends[0], p)];
  Vec3 nearest = vertex;
  if (curve.GetType() == GeomAbs_Line) {
    const Vec3 start = edge.samples.front().second, way = edge.samples.back().second - start;
    const double length = Dot(way, way);
    // The foot on the endless line, held between the ends. A line without length leaves the vertex
    // as the answer.
    if (length > 0) nearest = start + way * std::clamp(Dot(p - start, way) / length, 0., 1.);
  } else if (curve.GetType() == GeomAbs_Circle) {
    const gp_Circ circle = curve.Circle();
    const double first = curve.FirstParameter(), last = curve.LastParameter();
    // Brought into the turn that starts at first. On an arc from 0 to 90 degrees a foot at 180
    // lies past its end, and the nearer vertex stays.
    const double t = ElCLib::InPeriod(ElCLib::Parameter(circle, ToPnt(p)), first, first + 2 * M_PI);
    if (t <= last) nearest = kernel::ToVec(ElCLib::Value(t, circle).XYZ());
  } else {
    nearest = NearestOnTurns(edge, p);
  }
  return kernel::Distance(vertex, p) < kernel::Distance(nearest, p) ? vertex : nearest;
}

// From the nearest sample along the curve, and from those of other turns that may come nearer.
Vec3 FaceBorder::NearestOnTurns(const Edge& edge, Vec3 p) {
  const auto square = [&](size_t i) {
    const Vec3 d = edge.samples[i].second - p;
    return Dot(d, d);
  };
  const size_t count = edge.samples.size();
  size_t first = 0;
  double least = square(0);
  for (size_t i = 1; i < count; ++i)
    if (const double s = square(i); s < least) least = s, first = i;
  Vec3 nearest = Downhill(edge, p, first);
  double best = kernel::Distance(nearest, p);
  // With a best distance of 3 and a reach of 2, samples at a distance of 4 or more are left out.
  const double limit = (best + edge.reach / 2) * (best + edge.reach / 2);
  for (size_t i = 0; i < count; ++i) {
    const double s = square(i);
    if (s >= limit || i == first) continue;
    // Starts just from samples nearer than their neighbours. Of several equal ones in a row the
    // last counts, so none is taken twice.
    if ((i > 0 && square(i - 1) < s) || (i + 1 < count && square(i + 1) <= s)) continue;
    const Vec3 other = Downhill(edge, p, i);
    if (const double distance = kernel::Distance(other, p); distance < best) best = distance, nearest = other;
  }
  return nearest;
}

// Newton steps towards where the curve is square to the way to p. It keeps the best place so far
// in from and nearest, so a failed search still returns something about as near as the sample.
Vec3 FaceBorder::Downhill(const Edge& edge, Vec3 p, size_t sample) {
  const BRepAdaptor_Curve& curve = edge.curve;
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  auto [from, nearest] = edge.samples[sample];
  double least = Dot(nearest - p, nearest - p);
  double t = from;
  for (int step = 0; step < 20; ++step) {
    gp_Pnt on;
    gp_Vec d1, d2;
    curve.D2(t, on, d1, d2);
    const gp_Vec r(ToPnt(p), on);
    // The step went too far and came out farther away: back halfway to the last good place. The
    // small allowance keeps rounding from counting as worse.
    if (r * r > least * (1 + 1e-12) + 1e-20) {
      t = std::clamp((t + from) / 2, first, last);
      continue;
    }
    least = r * r, from = t, nearest = kernel::ToVec(on.XYZ());
    const double slope = r * d1, gauss = d1 * d1, bend = gauss + r * d2;
    const double range = last - first;
    if (!(gauss * range * range > 1e-6 * edge.reach * edge.reach)) {  // some curves stand still at their ends
      if (step > 0) break;
      // With hardly any speed a step would have no sound length, so it first moves 2% of the range
      // inward and tries again.
      t += (t == first ? 0.02 : -0.02) * range;
      continue;
    }
    // Where the distance curves the wrong way or hardly at all, the full Newton step could run
    // uphill or far off. The squared speed alone always leads downhill.
    double next = t - slope / (bend > (step < 8 ? 0.1 : 1e-3) * gauss ? bend : gauss);
    if (edge.is_closed && (next < first || next > last)) {  // on past its start
      // The last good place moves by the same turn, or going back halfway would end up across the
      // curve. On a range from 0 to 10 a step from 0.5 to -0.5 gives 9.5, with from at 10.5.
      const double turn = next < first ? last - first : first - last;
      next += turn, from += turn;
    }
    next = std::clamp(next, first, last);
    // Measured in space, as the parameter step times the speed.
    if (std::abs(next - t) * std::sqrt(gauss) < 1e-9) break;
    t = next;
  }
  return nearest;
}

}  // namespace kvn::kernel
