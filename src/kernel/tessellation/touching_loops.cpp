#include "kernel/tessellation/touching_loops.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>
#include <utility>

namespace kvn::kernel {
namespace {

class Sides {
 public:
  Sides(const std::vector<gp_XY>& points, const std::vector<std::vector<int>>& loops) : points_(points) {
    for (const auto& loop : loops) corners_.insert(corners_.end(), loop.begin(), loop.end());
    gp_XY low = points[corners_[0]], high = low;
    for (const int corner : corners_)
      for (int k = 1; k <= 2; ++k) {
        low.SetCoord(k, std::min(low.Coord(k), points[corner].Coord(k)));
        high.SetCoord(k, std::max(high.Coord(k), points[corner].Coord(k)));
      }
    near_ = 1e-9 * (high - low).Modulus();
    Join();
    for (const auto& loop : loops)
      for (size_t i = 0; i < loop.size(); ++i) Add(same_[loop[i]], same_[loop[(i + 1) % loop.size()]]);
  }

  bool Touch() const { return touch_; }

  std::vector<std::vector<int>> Loops() {
    std::vector<std::vector<int>> loops;
    while (!next_.empty()) {
      std::vector<int> loop{next_.begin()->first};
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
  // Corners at one place become one.
  void Join() {
    same_.resize(points_.size());
    std::vector<int> sorted = corners_;
    std::ranges::sort(sorted, {}, [&](int i) { return points_[i].X(); });
    for (size_t i = 0; i < sorted.size(); ++i) {
      same_[sorted[i]] = sorted[i];
      for (size_t k = i; k-- > 0 && points_[sorted[i]].X() - points_[sorted[k]].X() <= near_;)
        if (points_[sorted[i]].IsEqual(points_[sorted[k]], near_)) {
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
    std::map<double, int> between;
    for (const int corner : corners_) {
      const gp_XY off = points_[corner] - start;
      const double along = off.Dot(way) / length;
      if (along > near_ && along < length - near_ && std::abs(off.Crossed(way)) <= near_ * length)
        between.emplace(along, same_[corner]);
    }
    touch_ |= !between.empty();
    between.emplace(length, to);
    for (const auto& [along, corner] : between) {
      if (from == corner) continue;
      if (next_[corner].erase(from) == 0) next_[from].insert(corner);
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
    const auto way = before < 0 ? ways->second.begin() : std::ranges::max_element(ways->second, {}, turn_to);
    const int next = *way;
    ways->second.erase(way);
    if (ways->second.empty()) next_.erase(ways);
    return next;
  }

  const std::vector<gp_XY>& points_;
  std::vector<int> corners_, same_;
  std::map<int, std::set<int>> next_;
  double near_ = 0;
  bool touch_ = false;
};

}  // namespace

std::vector<std::vector<int>> JoinedLoops(const std::vector<gp_XY>& points,
                                          const std::vector<std::vector<int>>& loops) {
  constexpr size_t kMostCorners = 3000;  // each side is compared with all of them
  const size_t corners = std::accumulate(loops.begin(), loops.end(), size_t{},
                                         [](size_t sum, const std::vector<int>& loop) { return sum + loop.size(); });
  if (loops.size() < 2 || corners > kMostCorners) return {};
  Sides sides(points, loops);
  return sides.Touch() ? sides.Loops() : std::vector<std::vector<int>>();
}

}  // namespace kvn::kernel
