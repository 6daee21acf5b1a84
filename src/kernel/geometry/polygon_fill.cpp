#include "kernel/geometry/polygon_fill.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {
namespace {

struct Edge {
  Vec2 low, high;
  int winding;

  double At(double y) const {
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
  Span top;
};

bool IsBelow(const Vec2& a, const Vec2& b) { return a.y < b.y || (a.y == b.y && a.x < b.x); }
double Turn(const Vec2& a, const Vec2& b, const Vec2& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

class Filler {
 public:
  explicit Filler(std::span<const std::vector<Vec2>> lines) {
    for (const std::vector<Vec2>& line : lines)
      for (size_t i = 0; i < line.size(); ++i) AddEdge(line[i], line[(i + 1) % line.size()]);
    std::ranges::sort(edges_, {}, [](const Edge& edge) { return edge.low.y; });
    FindHeights();
  }

  std::vector<Triangle2> Run() {
    std::vector<const Edge*> active;
    size_t next = 0;
    for (size_t i = 0; i + 1 < heights_.size(); ++i) {
      const double low = heights_[i], middle = (low + heights_[i + 1]) / 2;
      std::erase_if(active, [&](const Edge* edge) { return edge->high.y < middle; });
      for (; next < edges_.size() && edges_[next].low.y < middle; ++next) active.push_back(&edges_[next]);
      std::ranges::sort(active, {}, [&](const Edge* edge) { return edge->At(middle); });
      Advance(low, SpansOf(active, low, heights_[i + 1]));
    }
    if (!heights_.empty()) Advance(heights_.back(), {});
    return std::move(triangles_);
  }

 private:
  static constexpr double kMost = 1e100;  // products of larger numbers may overflow

  void AddEdge(const Vec2& from, const Vec2& to) {
    if (!(std::abs(from.x) + std::abs(from.y) + std::abs(to.x) + std::abs(to.y) < kMost)) return;
    if (from.y < to.y) edges_.push_back({from, to, 1});
    else if (to.y < from.y) edges_.push_back({to, from, -1});
    size_ = std::max({size_, std::abs(from.x), std::abs(from.y)});
  }

  // Where edges begin, end or cross. Between two heights their order stays the same.
  void FindHeights() {
    for (const Edge& edge : edges_) heights_.insert(heights_.end(), {edge.low.y, edge.high.y});
    const auto tidy = [&] {
      std::ranges::sort(heights_);
      heights_.erase(std::unique(heights_.begin(), heights_.end()), heights_.end());
    };
    tidy();
    std::vector<double> crossings;
    for (size_t i = 0; i < edges_.size(); ++i)
      for (size_t j = i + 1; j < edges_.size() && edges_[j].low.y < edges_[i].high.y; ++j) {
        const Edge &a = edges_[i], &b = edges_[j];
        const double low = b.low.y, high = std::min(a.high.y, b.high.y);
        const double before = a.At(low) - b.At(low), after = a.At(high) - b.At(high);
        if (std::min(std::abs(before), std::abs(after)) <= Hair() || (before < 0) == (after < 0)) continue;
        const double y = low + (high - low) * before / (before - after);
        const auto above = std::ranges::lower_bound(heights_, y);
        if (above != heights_.begin() && *above - y > Hair() && y - above[-1] > Hair()) crossings.push_back(y);
      }
    heights_.insert(heights_.end(), crossings.begin(), crossings.end());
    tidy();
  }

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
      if (!spans.empty() && touch(spans.back().right, begin)) spans.back().right = edge;
      else spans.push_back({begin, edge});
    }
    return spans;
  }

  // Lets regions that end at this height end, and others grow or begin.
  void Advance(double y, const std::vector<Span>& spans) {
    xs_.clear();
    for (const Region& region : regions_) Meet(region.top, y);
    for (const Span& span : spans) Meet(span, y);

    std::vector<Region> regions;
    for (const Span& span : spans) {
      const double left = Snapped(span.left->At(y)), right = Snapped(span.right->At(y));
      const auto below = std::ranges::find_if(regions_, [&](const Region& region) {
        return left < right && Snapped(region.top.left->At(y)) == left && Snapped(region.top.right->At(y)) == right;
      });
      Region region;
      if (below != regions_.end()) {
        region = std::move(*below);
        regions_.erase(below);
        if (region.top.left != span.left) region.left.push_back({left, y});
        if (region.top.right != span.right) region.right.push_back({right, y});
      } else {
        region.left = {{left, y}};
        ForEachBetween(left, right, [&](double x) { region.right.push_back({x, y}); });
        if (left < right) region.right.push_back({right, y});
      }
      region.top = span;
      regions.push_back(std::move(region));
    }
    for (Region& region : regions_) {
      const double left = Snapped(region.top.left->At(y)), right = Snapped(region.top.right->At(y));
      if (left < right) region.left.push_back({left, y});
      ForEachBetween(left, right, [&](double x) { region.left.push_back({x, y}); });
      region.left.push_back({right, y});
      Triangulate(region);
    }
    regions_ = std::move(regions);
  }

  // Corners that are one point are given the same numbers.
  void Meet(const Span& span, double y) {
    for (const Edge* edge : {span.left, span.right}) {
      const double x = edge->At(y);
      if (std::ranges::none_of(xs_, [&](double other) { return std::abs(other - x) <= Hair(); })) xs_.push_back(x);
    }
  }
  double Snapped(double x) const {
    return *std::ranges::find_if(xs_, [&](double other) { return std::abs(other - x) <= Hair(); });
  }
  template <class F>
  void ForEachBetween(double left, double right, F&& f) {
    std::ranges::sort(xs_);
    for (const double x : xs_)
      if (x > left && x < right) f(x);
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
      if (waiting.size() > 1 && (i + 1 == corners.size() || waiting.back().is_left != corner.is_left)) {
        for (size_t j = 1; j < waiting.size(); ++j) Add(waiting[j - 1].point, waiting[j].point, corner.point);
        waiting = {waiting.back()};
      } else {
        for (; waiting.size() > 1; waiting.pop_back()) {
          const Vec2 &last = waiting.back().point, &before = waiting[waiting.size() - 2].point;
          const double turn = Turn(before, last, corner.point);
          if (corner.is_left ? turn >= 0 : turn <= 0) break;
          Add(before, last, corner.point);
        }
      }
      waiting.push_back(corner);
    }
  }
  void Add(const Vec2& a, const Vec2& b, const Vec2& c) {
    const double turn = Turn(a, b, c);
    if (turn > 0) triangles_.push_back({a, b, c});
    else if (turn < 0) triangles_.push_back({a, c, b});
  }

  double Hair() const { return size_ * 1e-9; }

  std::vector<Edge> edges_;  // from the lowest up
  std::vector<double> heights_;
  double size_ = 0;
  std::vector<Region> regions_;
  std::vector<double> xs_;  // of the corners at the height where the regions are
  std::vector<Triangle2> triangles_;
};

}  // namespace

std::vector<Triangle2> FillPolygons(std::span<const std::vector<Vec2>> lines) { return Filler(lines).Run(); }

}  // namespace kvn::kernel
