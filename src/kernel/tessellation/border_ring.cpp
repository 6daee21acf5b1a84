#include "kernel/tessellation/border_ring.h"

#include <algorithm>

namespace kvn::kernel {
namespace {

constexpr int kNone = -1;

// Twice that of a triangle; negative if it runs to the right.
double Area(const gp_XY& a, const gp_XY& b, const gp_XY& c) { return (b - a).Crossed(c - a); }

}  // namespace

BorderRing::BorderRing(const std::vector<gp_XY>& points, const std::vector<int>& outer, size_t corners)
    : points_(points), sides_(points, outer, corners) {
  corners_.reserve(corners);
  const int n = static_cast<int>(outer.size());
  for (int i = 0; i < n; ++i) corners_.push_back({outer[i], (i + n - 1) % n, (i + 1) % n});
  for (int i = 0; i < n; ++i) sides_.Add(At(i), After(i), i);
}

std::vector<std::vector<int>> BorderRing::Lines() const {
  std::vector<std::vector<int>> lines;
  std::vector<char> seen(corners_.size());
  for (size_t start = 0; start < corners_.size(); ++start) {
    if (seen[start]) continue;
    std::vector<int>& line = lines.emplace_back();
    for (int corner = static_cast<int>(start); !seen[corner]; corner = corners_[corner].after)
      line.push_back(corners_[corner].point), seen[corner] = 1;
  }
  return lines;
}

bool BorderRing::TakeIn(std::vector<int> hole, bool may_touch) {
  std::vector<std::pair<size_t, int>> touched;  // places in the hole, and the corners there
  for (size_t h = 0; may_touch && h < hole.size(); ++h)
    if (const int there = OpenCorner(points_[hole[h]], points_[hole[(h + 1) % hole.size()]]); there != kNone)
      touched.push_back({h, there});
  if (!touched.empty()) {
    const auto [start, there] = touched[0];
    const int first = static_cast<int>(corners_.size());
    std::rotate(hole.begin(), hole.begin() + start, hole.end());
    Insert(there, std::span(hole).subspan(1));  // the ring's point stands for the hole's at the beginning
    corners_[there].point = hole[0];
    for (size_t i = 1; i < touched.size(); ++i)
      Part(first + static_cast<int>(touched[i].first - start), touched[i].second);
    return true;
  }
  int seen = SeenFrom(points_[hole[0]]);
  if (seen == kNone) return false;
  seen = OpenCorner(At(seen), points_[hole[0]]);
  hole.push_back(hole[0]);
  Insert(seen, hole);
  return true;
}

// Goes from a corner along the points, and back to it. The side that begins there stays as it is.
void BorderRing::Insert(int corner, std::span<const int> points) {
  int last = corners_[corner].before;
  const int first = static_cast<int>(corners_.size());
  const auto add = [&](int point) {
    const int next = static_cast<int>(corners_.size());
    corners_.push_back({point, last, corner});
    corners_[last].after = next, last = next;
  };
  add(corners_[corner].point);
  for (int point : points) add(point);
  corners_[corner].before = last;
  for (int i = first; i <= last; ++i) sides_.Add(At(i), After(i), i);
}

// Where a line passes a place twice, with one way lying within the other, it goes on as two lines.
void BorderRing::Part(int corner, int other) {
  std::swap(corners_[corner].before, corners_[other].before);
  corners_[corners_[corner].before].after = corner;
  corners_[corners_[other].before].after = other;
}

// The corner at a place; where the ring passes there several times, as bridges do, the one that opens to another place.
int BorderRing::OpenCorner(const gp_XY& at, const gp_XY& to) const {
  int open = kNone;
  sides_.Any(at, at, [&](int i) {
    const gp_XY& corner = At(i);
    if (!corner.IsEqual(at, 0)) return false;
    open = i;
    const bool left = Area(Before(i), corner, to) > 0, right = Area(corner, After(i), to) > 0;
    return Area(Before(i), corner, After(i)) > 0 ? left && right : left || right;
  });
  return open;
}

// A corner to the right of a point within, with nothing in between.
int BorderRing::SeenFrom(const gp_XY& m) const {
  double x = 1e300;
  int seen = kNone;
  sides_.GoRight(m, [&](int i) {
    const gp_XY &a = At(i), &b = After(i);
    if (!(a.Y() <= m.Y() && b.Y() > m.Y())) return x;
    const double cut = a.X() + (m.Y() - a.Y()) * (b.X() - a.X()) / (b.Y() - a.Y());
    if (cut >= m.X() && cut < x) x = cut, seen = a.X() > b.X() ? i : corners_[i].after;
    return x;
  });
  if (seen == kNone) return kNone;
  // Reflex corners in the triangle to that one may hide it: then the one with the smallest slope.
  const gp_XY hit(x, m.Y()), corner = At(seen);
  const gp_XY low(m.X(), std::min(m.Y(), corner.Y())), high(std::max(x, corner.X()), std::max(m.Y(), corner.Y()));
  const double side = Area(m, hit, corner) > 0 ? 1 : -1;
  double best = 1e300;
  const int first = seen;
  sides_.Any(low, high, [&](int i) {
    const gp_XY& q = At(i);
    if (q.X() < m.X() || i == first) return false;
    if (side * Area(m, hit, q) < 0 || side * Area(hit, corner, q) < 0 || side * Area(corner, m, q) < 0) return false;
    if (Area(Before(i), q, After(i)) > 0) return false;
    const double slope = std::abs(q.Y() - m.Y()) / std::max(q.X() - m.X(), 1e-300);
    if (slope < best) best = slope, seen = i;
    return false;
  });
  sides_.Any(low, high, [&](int i) {  // the first on the way
    const gp_XY to = At(seen) - m, q = At(i) - m;
    const bool is_nearer =
        corners_[i].point != corners_[seen].point && q.Dot(to) > 0 && q.SquareModulus() < to.SquareModulus();
    if (is_nearer && std::abs(to.Crossed(q)) <= 1e-9 * to.SquareModulus()) seen = i;
    return false;
  });
  return seen;
}

}  // namespace kvn::kernel
