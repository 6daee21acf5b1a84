/*
 * Cuts the area between loops into pieces by treating all their sides as one set of directed steps
 * from corner to corner. Corners at one place are joined first, then sides are split wherever a
 * corner lies on them, and opposite steps over the same bit cancel. What remains is walked into
 * new loops, which are sorted by signed area into outlines and holes. Outlines run
 * counter-clockwise and holes clockwise, so the area lies to the left of each step; cancelling,
 * turning and sorting all rest on that.
 */
#include "kernel/tessellation/touching_loops.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>
#include <utility>

namespace kvn::kernel {
namespace {

using Loop = std::vector<int>;

class Sides {
 public:
  Sides(std::vector<gp_XY>& points, const std::vector<Loop>& loops, bool may_cross) : points_(points) {
    for (const auto& loop : loops) corners_.insert(corners_.end(), loop.begin(), loop.end());
    gp_XY low = points[corners_[0]], high = low;
    for (const int corner : corners_)
      for (int k = 1; k <= 2; ++k) {
        low.SetCoord(k, std::min(low.Coord(k), points[corner].Coord(k)));
        high.SetCoord(k, std::max(high.Coord(k), points[corner].Coord(k)));
      }
    // The tolerance grows with the drawing: a diagonal of 1000 gives 1e-6.
    near_ = 1e-9 * (high - low).Modulus();
    // Crossings come before Join and Add, which treat them like other corners. Giving up here
    // leaves touch_ false, so the caller gets no pieces.
    if (may_cross && !AddCrossings(loops)) return;
    Join();
    for (const auto& loop : loops)
      for (size_t i = 0; i < loop.size(); ++i) Add(same_[loop[i]], same_[loop[(i + 1) % loop.size()]]);
  }

  bool Touch() const { return touch_; }

  // They touch none but themselves.
  std::vector<Loop> Loops() {
    std::vector<Loop> loops;
    while (!next_.empty()) {
      // Where others pass as well, it would close too early.
      const auto start = std::ranges::find(next_, size_t{1}, [](const auto& ways) { return ways.second.size(); });
      Loop loop{(start == next_.end() ? next_.begin() : start)->first};
      // Each step takes a side out of next_, so the walk ends. A dead end means that the sides
      // don't close, and then all loops are dropped.
      for (int before = -1, at = loop[0];;) {
        const int next = TakeNext(before, at);
        if (next < 0) return {};
        if (next == loop[0]) break;
        loop.push_back(next);
        before = std::exchange(at, next);
      }
      loops.push_back(std::move(loop));
    }
    return loops;
  }

 private:
  // False if there are too many for anybody to tell what is inside.
  bool AddCrossings(const std::vector<Loop>& loops) {
    const size_t most_points = points_.size() + 100;
    std::vector<std::pair<int, int>> sides;
    for (const Loop& loop : loops)
      for (size_t i = 0; i < loop.size(); ++i) sides.emplace_back(loop[i], loop[(i + 1) % loop.size()]);
    for (size_t i = 0; i < sides.size(); ++i)
      for (size_t k = 0; k < i; ++k) {
        const gp_XY a = points_[sides[i].first], b = points_[sides[i].second], c = points_[sides[k].first],
                    d = points_[sides[k].second], way = b - a;
        // The signs tell on which side of the line through a and b the points c and d lie. Zero
        // counts as positive, so before and after differ wherever the division below is reached; 3
        // and -1 put the crossing three quarters of the way from c to d.
        const double before = way.Crossed(c - a), after = way.Crossed(d - a);
        if ((before < 0) == (after < 0) || ((d - c).Crossed(a - c) < 0) == ((d - c).Crossed(b - c) < 0)) continue;
        // The sides stay whole for now: Add finds this corner on both of them and splits them
        // there.
        corners_.push_back(static_cast<int>(points_.size()));
        points_.push_back(c + (d - c) * (before / (before - after)));
        if (points_.size() > most_points) return false;
      }
    return true;
  }

  // Corners at one place become one.
  void Join() {
    same_.resize(points_.size());
    std::vector<int> sorted = corners_;
    std::ranges::sort(sorted, {}, [&](int i) { return points_[i].X(); });
    for (size_t i = 0; i < sorted.size(); ++i) {
      same_[sorted[i]] = sorted[i];
      // Sorted by x, so the search back can stop at the first corner that is too far left.
      for (size_t k = i; k-- > 0 && points_[sorted[i]].X() - points_[sorted[k]].X() <= near_;)
        if (points_[sorted[i]].IsEqual(points_[sorted[k]], near_)) {
          // Takes over the other's representative, not the other itself, so a chain of close
          // corners ends up as one.
          same_[sorted[i]] = same_[sorted[k]];
          touch_ = true;
          break;
        }
    }
  }

  void Add(int from, int to) {
    const gp_XY start = points_[from], way = points_[to] - start;
    const double length = way.Modulus();
    if (!(length > near_)) return;
    // Ordered by the distance from the start, so that the side can be laid down bit by bit.
    std::map<double, int> between;
    for (const int corner : corners_) {
      const gp_XY off = points_[corner] - start;
      const double along = off.Dot(way) / length;
      // The cross product is the distance from the line times length, hence the factor on the
      // right. Corners near the ends are left out, as Join has dealt with them.
      if (along > near_ && along < length - near_ && std::abs(off.Crossed(way)) <= near_ * length)
        between.emplace(along, same_[corner]);
    }
    touch_ |= !between.empty();
    between.emplace(length, to);
    for (const auto& [along, corner] : between) {
      if (from == corner) continue;
      // A border side from x = 0 to 10 becomes 0-4, 4-6 and 6-10 where a hole has a side from 6 to
      // 4; that one then removes 4-6 instead of being added. The same step twice in one direction
      // is kept once.
      if (next_[corner].erase(from) == 0) next_[from].insert(corner);
      // The lookup above may have made an empty entry, and Loops runs until none is left.
      if (next_[corner].empty()) next_.erase(corner);
      from = corner;
    }
  }

  // Where loops touch in a point, the way goes on along the same piece of the area, which lies to the left.
  int TakeNext(int before, int at) {
    const auto ways = next_.find(at);
    if (ways == next_.end()) return -1;
    const auto turn_to = [&](int next) {
      const gp_XY in = points_[at] - points_[before], out = points_[next] - points_[at];
      return std::atan2(in.Crossed(out), in.Dot(out));
    };
    // The sharpest left turn wins: coming along +x, a way up (90 degrees) beats one straight on
    // (0). So a hole that hangs on the border by a point becomes part of the border's loop, while
    // pieces that meet in a point come apart.
    const auto way = before < 0 ? ways->second.begin() : std::ranges::max_element(ways->second, {}, turn_to);
    const int next = *way;
    ways->second.erase(way);
    if (ways->second.empty()) next_.erase(ways);
    return next;
  }

  std::vector<gp_XY>& points_;
  std::vector<int> corners_, same_;
  std::map<int, std::set<int>> next_;
  double near_ = 0;
  bool touch_ = false;
};

double AreaOf(const std::vector<gp_XY>& points, const Loop& loop) {
  // Triangles from the first corner, with sign: positive for counter-clockwise loops, zero for
  // fewer than three corners.
  double area = 0;
  for (size_t i = 1; i + 1 < loop.size(); ++i)
    area += (points[loop[i]] - points[loop[0]]).Crossed(points[loop[i + 1]] - points[loop[0]]) / 2;
  return area;
}

bool IsWithin(const std::vector<gp_XY>& points, const gp_XY& point, const Loop& loop) {
  bool is_within = false;
  for (size_t i = 0; i < loop.size(); ++i) {
    const gp_XY a = points[loop[i]] - point, b = points[loop[(i + 1) % loop.size()]] - point;
    // Counts the sides that cross the ray to the right of the point. Taking a height of zero as
    // below makes a corner on the ray count once for two sides that pass through it.
    if ((a.Y() > 0) != (b.Y() > 0)) is_within ^= (a.Crossed(b) > 0) == (b.Y() > a.Y());
  }
  return is_within;
}

// Holes go to the smallest loop around them.
std::vector<std::vector<Loop>> PiecesWithin(const std::vector<gp_XY>& points, std::vector<Loop> loops) {
  constexpr double kNothing = 1e-12;  // there and back
  std::vector<double> areas;
  for (const Loop& loop : loops) areas.push_back(AreaOf(points, loop));
  // Loops with an area between -least and least are neither piece nor hole and are dropped.
  const double least = areas.empty() ? 0 : kNothing * std::ranges::max(areas);
  std::vector<std::pair<double, std::vector<Loop>>> pieces;
  std::vector<Loop> holes;
  for (size_t i = 0; i < loops.size(); ++i) {
    if (areas[i] > least) pieces.push_back({areas[i], {std::move(loops[i])}});
    else if (areas[i] < -least) holes.push_back(std::move(loops[i]));
  }
  // Smallest first, so that the search below stops at the innermost outline.
  std::ranges::sort(pieces, {}, [](const auto& piece) { return piece.first; });
  for (Loop& hole : holes) {
    const auto around = std::ranges::find_if(pieces, [&](const auto& piece) {
      return std::ranges::all_of(hole, [&](int corner) { return IsWithin(points, points[corner], piece.second[0]); });
    });
    if (around != pieces.end()) around->second.push_back(std::move(hole));  // else it is what sticks out of one
  }
  std::vector<std::vector<Loop>> all;
  for (auto& [area, piece] : pieces) all.push_back(std::move(piece));
  return all;
}

double AreaOf(const std::vector<gp_XY>& points, const std::vector<Loop>& loops) {
  return std::accumulate(loops.begin(), loops.end(), 0.,
                         [&](double sum, const Loop& loop) { return sum + AreaOf(points, loop); });
}

}  // namespace

std::vector<std::vector<Loop>> PiecesBetween(std::vector<gp_XY>& points, const std::vector<Loop>& loops,
                                             bool may_cross) {
  constexpr size_t kMostCorners = 3000;  // each side is compared with all of them
  constexpr double kUnsure = 0.05;
  const size_t corners = std::accumulate(loops.begin(), loops.end(), size_t{},
                                         [](size_t sum, const Loop& loop) { return sum + loop.size(); });
  if ((loops.size() < 2 && !may_cross) || corners > kMostCorners) return {};
  Sides sides(points, loops, may_cross);
  // Asked before Loops, which uses up the sides.
  if (!sides.Touch()) return {};
  std::vector<std::vector<Loop>> pieces = PiecesWithin(points, sides.Loops());
  if (!may_cross) return pieces;
  // Nobody can say what is inside where the loops run round much of it twice, or the wrong way.
  const double meant = AreaOf(points, loops);
  double area = 0;
  for (const std::vector<Loop>& piece : pieces) area += AreaOf(points, piece);
  // Holes count negative in both sums. A plate of 100 with a hole of 10 that sticks out by 1 is
  // meant to have 90 and gets 91, well within the 4.5 allowed. Crossings stay in points even if
  // the answer is empty.
  return std::abs(area - meant) < kUnsure * meant ? pieces : std::vector<std::vector<Loop>>();
}

}  // namespace kvn::kernel
