/*
 * Sweeps upwards over the edges of closed lines and turns the area where the winding isn't 0 into
 * triangles. Points are first gathered into levels, edges run between levels, and the heights
 * where edges begin, end or cross cut the plane into bands. In each band the active edges pair up
 * into spans; a span carries on the region below it or begins a new one, and a region becomes
 * triangles when it ends. The order matters, since each step uses the tolerance, levels or sorting
 * left by the one before. Lines in space are laid flat, filled the same way and lifted back.
 */
#include "kernel/geometry/polygon_fill.h"

#include <algorithm>
#include <cmath>

#include "base/report.h"

namespace kvn::kernel {
namespace {

// Low is strictly below high, so At never divides by 0. Winding is 1 for an edge that ran upwards
// in its line and -1 for one that ran downwards.
struct Edge {
  Vec2 low, high;
  int winding;

  double At(double y) const {
    // The ends give the very numbers of the corner, free of rounding. From (0, 0) to (4, 2),
    // At(0.5) is 4 * 0.5 / 2 = 1.
    if (y <= low.y) return low.x;
    if (y >= high.y) return high.x;
    return low.x + (high.x - low.x) * (y - low.y) / (high.y - low.y);
  }
};

// Part of the area between two heights; left and right are edges.
struct Span {
  const Edge *left, *right;
};

// Grows upwards as long as it has one left and one right side. Both lines run from its lowest point to its highest; of
// points at one height the left one is the lower one.
struct Region {
  std::vector<Vec2> left, right;
  // The span of the band last added: its edges tell where the sides are at the next height.
  Span top;
};

bool IsBelow(const Vec2& a, const Vec2& b) { return a.y < b.y || (a.y == b.y && a.x < b.x); }
// Twice the area of the triangle, above 0 where c is to the left of the way from a to b: (0, 0),
// (1, 0), (0, 1) give 1.
double Turn(const Vec2& a, const Vec2& b, const Vec2& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

class Filler {
 public:
  Filler(std::span<const std::vector<Vec2>> lines, size_t most_crossings) {
    FindLevels(lines);
    for (const std::vector<Vec2>& line : lines)
      for (size_t i = 0; i < line.size(); ++i) AddEdge(line[i], line[(i + 1) % line.size()]);
    // FindHeights and Run both stop at the first edge that begins too high, which needs this
    // order.
    std::ranges::sort(edges_, {}, [](const Edge& edge) { return edge.low.y; });
    FindHeights(most_crossings);
  }

  std::vector<Triangle2> Run() {
    std::vector<const Edge*> active;
    size_t next = 0;
    for (size_t i = 0; i + 1 < heights_.size(); ++i) {
      const double low = heights_[i], middle = (low + heights_[i + 1]) / 2;
      // Compared with the middle, an edge that ends at the lower height is gone and one that ends
      // at the upper height stays.
      std::erase_if(active, [&](const Edge* edge) { return edge->high.y < middle; });
      for (; next < edges_.size() && edges_[next].low.y < middle; ++next) active.push_back(&edges_[next]);
      // Sorted at the middle, because at either height of the band edges may meet in one point and
      // have no order.
      std::ranges::sort(active, {}, [&](const Edge* edge) { return edge->At(middle); });
      Advance(low, SpansOf(active, low, heights_[i + 1]));
    }
    // Above the last height there are no spans, so all regions still growing end here.
    if (!heights_.empty()) Advance(heights_.back(), {});
    return std::move(triangles_);
  }

 private:
  static constexpr double kMost = 1e100;  // products of larger numbers may overflow

  // NaN fails the comparison too, so such points are left out like those that are too large.
  static bool IsUsable(const Vec2& point) { return std::abs(point.x) + std::abs(point.y) < kMost; }

  // Points that differ in height by a rounding error are at one height: there is no middle between them.
  void FindLevels(std::span<const std::vector<Vec2>> lines) {
    for (const std::vector<Vec2>& line : lines)
      for (const Vec2& point : line)
        if (IsUsable(point))
          levels_.push_back(point.y), size_ = std::max({size_, std::abs(point.x), std::abs(point.y)});
    std::ranges::sort(levels_);
    // The lowest of each group stays. With a size of 100 a hair is 1e-7, so 5 and 5.00000001 both
    // become level 5.
    const auto same = std::ranges::unique(levels_, [&](double a, double b) { return b - a <= Hair(); });
    levels_.erase(same.begin(), same.end());
  }
  // The level at or below the point. There is one for each usable point, since its own height went
  // into the levels and the lowest of a group was kept.
  Vec2 OnLevel(const Vec2& point) const { return {point.x, std::ranges::upper_bound(levels_, point.y)[-1]}; }

  void AddEdge(const Vec2& start, const Vec2& end) {
    if (!IsUsable(start) || !IsUsable(end)) return;
    const Vec2 from = OnLevel(start), to = OnLevel(end);
    // Level edges are left out: they have no height to sweep through, and the corners where
    // regions begin and end make up for them.
    if (from.y < to.y) edges_.push_back({from, to, 1});
    else if (to.y < from.y) edges_.push_back({to, from, -1});
  }

  // Where edges begin, end or cross. Between two heights their order stays the same.
  void FindHeights(size_t most_crossings) {
    for (const Edge& edge : edges_) heights_.insert(heights_.end(), {edge.low.y, edge.high.y});
    const auto tidy = [&] {
      std::ranges::sort(heights_);
      heights_.erase(std::unique(heights_.begin(), heights_.end()), heights_.end());
    };
    tidy();
    std::vector<double> crossings;
    // Edge j begins no lower than edge i, so the heights both have in common begin at the low end
    // of j.
    for (size_t i = 0; i < edges_.size(); ++i)
      for (size_t j = i + 1; j < edges_.size() && edges_[j].low.y < edges_[i].high.y; ++j) {
        const Edge &a = edges_[i], &b = edges_[j];
        const double low = b.low.y, high = std::min(a.high.y, b.high.y);
        const double before = a.At(low) - b.At(low), after = a.At(high) - b.At(high);
        // The edges cross where their distance changes sign. One that is within a hair at either
        // end only touches there, at a height already known.
        if (std::min(std::abs(before), std::abs(after)) <= Hair() || (before < 0) == (after < 0)) continue;
        // With low 0, high 4 and distances of 1 before and -3 after, they meet at 0 + 4 * 1 / 4 =
        // 1.
        const double y = low + (high - low) * before / (before - after);
        const auto above = std::ranges::lower_bound(heights_, y);
        if (above == heights_.begin() || *above - y <= Hair() || y - above[-1] <= Hair()) continue;
        // Kept apart until the loops are done, since the search above needs the heights sorted.
        crossings.push_back(y);
        if (crossings.size() <= most_crossings) continue;
        Report(Severity::Warning, "An area isn't filled, since its borders cross too often");
        // Without heights Run has no bands and returns no triangles, rather than some of them.
        return heights_.clear();
      }
    heights_.insert(heights_.end(), crossings.begin(), crossings.end());
    tidy();
  }

  // Pairs up edges from left to right: a span begins where the winding leaves 0 and ends where it
  // is 0 again. A hole gives -1, 1, -1, 1 with sums -1, 0, -1, 0, so two spans; overlapping lines
  // give 1, 1, -1, -1 and a single one.
  std::vector<Span> SpansOf(const std::vector<const Edge*>& active, double low, double high) const {
    const auto touch = [&](const Edge* a, const Edge* b) {
      return std::abs(a->At(low) - b->At(low)) <= Hair() && std::abs(a->At(high) - b->At(high)) <= Hair();
    };
    std::vector<Span> spans;
    const Edge* begin = nullptr;
    int winding = 0;
    for (const Edge* edge : active) {
      if (winding == 0) begin = edge;
      winding += edge->winding;
      if (winding != 0 || touch(begin, edge)) continue;
      // Spans with nothing between them become one, so that a border shared by two areas doesn't
      // split them.
      if (!spans.empty() && touch(spans.back().right, begin)) spans.back().right = edge;
      else spans.push_back({begin, edge});
    }
    return spans;
  }

  // Lets regions that end at this height end, and others grow or begin. Regions and spans both come from left to right.
  void Advance(double y, const std::vector<Span>& spans) {
    // Must come first: SidesOf can only look up corners noted for this height.
    NoteCorners(y, spans);
    std::vector<Region> regions;
    regions.reserve(spans.size());
    auto below = regions_.begin();
    for (const Span& span : spans) {
      const auto sides = SidesOf(span, y);
      // Regions further left than this span have nothing above them that fits, so they end.
      for (; below != regions_.end() && SidesOf(below->top, y) < sides; ++below) End(*below, y);
      const auto [left, right] = sides;
      // A region goes on only below a span with the same two corners. Where it splits, merges or
      // narrows to a point, it ends and new ones begin.
      if (below != regions_.end() && left < right && SidesOf(below->top, y) == sides) {
        // While the edge stays the same the side is straight and needs no corner.
        if (below->top.left != span.left) below->left.push_back({left, y});
        if (below->top.right != span.right) below->right.push_back({right, y});
        regions.push_back(std::move(*below++));
      } else {
        Region& region = regions.emplace_back();
        region.left = {{left, y}};
        // The bottom takes up the corners of its neighbours too, else triangles above and below
        // would not meet corner to corner.
        AddCornersBetween(left, right, y, region.right);
        if (left < right) region.right.push_back({right, y});
      }
      regions.back().top = span;
    }
    for (; below != regions_.end(); ++below) End(*below, y);
    regions_ = std::move(regions);
  }

  void End(Region& region, double y) {
    const auto [left, right] = SidesOf(region.top, y);
    if (left < right) region.left.push_back({left, y});
    // The top runs from left to right, which counts as upwards at one height, so the right corner
    // comes last as the highest.
    AddCornersBetween(left, right, y, region.left);
    region.left.push_back({right, y});
    Triangulate(region);
  }

  // Corners that are one point are given the same numbers.
  void NoteCorners(double y, const std::vector<Span>& spans) {
    xs_.clear();
    for (const Region& region : regions_) xs_.insert(xs_.end(), {region.top.left->At(y), region.top.right->At(y)});
    for (const Span& span : spans) xs_.insert(xs_.end(), {span.left->At(y), span.right->At(y)});
    std::ranges::sort(xs_);
    const auto same = std::ranges::unique(xs_, [&](double a, double b) { return b - a <= Hair(); });
    xs_.erase(same.begin(), same.end());
  }
  // Only for an x noted at this height; one left of all corners would have nothing before it.
  double Snapped(double x) const { return std::ranges::upper_bound(xs_, x)[-1]; }
  std::pair<double, double> SidesOf(const Span& span, double y) const {
    return {Snapped(span.left->At(y)), Snapped(span.right->At(y))};
  }
  void AddCornersBetween(double left, double right, double y, std::vector<Vec2>& line) const {
    for (auto x = std::ranges::upper_bound(xs_, left); x != xs_.end() && *x < right; ++x) line.push_back({*x, y});
  }

  // From its lowest point to its highest, keeping those behind that can't be cut off yet.
  void Triangulate(const Region& region) {
    struct Corner {
      Vec2 point;
      bool is_left;
    };
    std::vector<Corner> corners, waiting;
    for (const Vec2& point : region.left) corners.push_back({point, true});
    for (const Vec2& point : region.right) corners.push_back({point, false});
    std::ranges::sort(corners, IsBelow, &Corner::point);
    for (size_t i = 0; i < corners.size(); ++i) {
      const Corner& corner = corners[i];
      // A corner on the other side sees all that wait, so they are cut off as a fan. The last
      // corner does the same whichever side it is on.
      if (waiting.size() > 1 && (i + 1 == corners.size() || waiting.back().is_left != corner.is_left)) {
        for (size_t j = 1; j < waiting.size(); ++j) Add(waiting[j - 1].point, waiting[j].point, corner.point);
        waiting = {waiting.back()};
      } else {
        for (; waiting.size() > 1; waiting.pop_back()) {
          const Vec2 &last = waiting.back().point, &before = waiting[waiting.size() - 2].point;
          const double turn = Turn(before, last, corner.point);
          // On the left side the area lies to the right, so a corner can be cut off only where the
          // line turns right; on the right side it is the other way around. Straight ones wait as
          // well.
          if (corner.is_left ? turn >= 0 : turn <= 0) break;
          Add(before, last, corner.point);
        }
      }
      waiting.push_back(corner);
    }
  }
  // Gives all triangles the same sense, counterclockwise, and drops those without area.
  void Add(const Vec2& a, const Vec2& b, const Vec2& c) {
    const double turn = Turn(a, b, c);
    if (turn > 0) triangles_.push_back({a, b, c});
    else if (turn < 0) triangles_.push_back({a, c, b});
  }

  // Grows with the largest coordinate, as rounding errors do. The size is known only after
  // FindLevels has gone through the points.
  double Hair() const { return size_ * 1e-9; }

  std::vector<Edge> edges_;     // from the lowest up
  std::vector<double> levels_;  // of the points
  std::vector<double> heights_;
  double size_ = 0;
  std::vector<Region> regions_;
  std::vector<double> xs_;  // of the corners at the height where the regions are, from left to right
  std::vector<Triangle2> triangles_;
};

}  // namespace

std::vector<Triangle2> FillPolygons(std::span<const std::vector<Vec2>> lines, size_t most_crossings) {
  return Filler(lines, most_crossings).Run();
}

std::vector<std::array<Vec3, 3>> FillPolygons(std::span<const std::vector<Vec3>> lines) {
  Vec3 normal;
  // Adds up the fans of each line around its first point, which gives twice the area as a vector
  // along the normal. Holes that run the other way around take their part off.
  for (const std::vector<Vec3>& line : lines)
    for (size_t i = 1; i < line.size(); ++i) normal += Cross(line[i - 1] - line[0], line[i] - line[0]);
  // Also catches NaN. Past this there is at least one line, so lines[0] exists.
  if (!(Length(normal) > 0)) return {};
  // The helper axis must not be close to z, or the cross product would nearly vanish. With x, y
  // and z right-handed, triangles run counterclockwise around the normal.
  const Vec3 z = Normalized(normal), x = Normalized(Cross(std::abs(z.x) < 0.9 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}, z)),
             y = Cross(z, x), origin = lines[0].empty() ? Vec3() : lines[0][0];
  std::vector<std::vector<Vec2>> flat;
  for (const std::vector<Vec3>& line : lines) {
    std::vector<Vec2>& points = flat.emplace_back();
    // Counted from a corner of the shape, coordinates stay small, so the hair fits its size and
    // not its distance from the origin.
    for (const Vec3& point : line) points.push_back({Dot(point - origin, x), Dot(point - origin, y)});
  }
  std::vector<std::array<Vec3, 3>> triangles;
  for (const Triangle2& triangle : FillPolygons(flat)) {
    std::array<Vec3, 3>& corners = triangles.emplace_back();
    std::ranges::transform(triangle, corners.begin(),
                           [&](const Vec2& corner) { return origin + x * corner.x + y * corner.y; });
  }
  return triangles;
}

}  // namespace kvn::kernel
