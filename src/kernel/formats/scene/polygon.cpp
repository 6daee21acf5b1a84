#include "kernel/formats/scene/polygon.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace kvn::kernel {
namespace {

constexpr size_t kMostCorners = 5000;  // cutting takes the square of their number

// Twice the area as a vector that stands on the polygon.
Vec3 AreaOf(std::span<const Vec3> polygon) {
  Vec3 area;
  for (size_t i = 1; i + 1 < polygon.size(); ++i) area += Cross(polygon[i] - polygon[0], polygon[i + 1] - polygon[0]);
  return area;
}

// Cuts off one corner after another whose triangle lies inside.
class EarCutter {
 public:
  EarCutter(std::span<const Vec3> polygon, Vec3 normal) : polygon_(polygon), normal_(normal), rest_(polygon.size()) {
    std::iota(rest_.begin(), rest_.end(), 0);
  }

  void Cut(std::vector<uint32_t>& corners) {
    size_t at = 0, tried = 0, tries = 50 * rest_.size();
    while (rest_.size() > 3) {
      const size_t count = rest_.size();
      const uint32_t before = rest_[(at + count - 1) % count], ear = rest_[at % count], after = rest_[(at + 1) % count];
      // A polygon that crosses itself may run out of ears, or hide them: then any corner has to do.
      if (tries > 0 && --tries > 0 && !IsEar(before, ear, after) && ++tried <= count) {
        at = (at + 1) % count;
        continue;
      }
      corners.insert(corners.end(), {before, ear, after});
      rest_.erase(rest_.begin() + static_cast<ptrdiff_t>(at % count));
      at %= rest_.size();
      tried = 0;
    }
    corners.insert(corners.end(), rest_.begin(), rest_.end());
  }

 private:
  double Turn(uint32_t a, uint32_t b, uint32_t c) const {
    return Dot(Cross(polygon_[b] - polygon_[a], polygon_[c] - polygon_[b]), normal_);
  }

  bool IsEar(uint32_t before, uint32_t ear, uint32_t after) const {
    if (Turn(before, ear, after) <= 0) return false;
    for (const uint32_t other : rest_) {
      if (other == before || other == ear || other == after) continue;
      const bool is_corner = polygon_[other] == polygon_[before] || polygon_[other] == polygon_[ear] ||
                             polygon_[other] == polygon_[after];  // where a cut leads to a hole
      if (!is_corner && Turn(before, ear, other) >= 0 && Turn(ear, after, other) >= 0 &&
          Turn(after, before, other) >= 0)
        return false;
    }
    return true;
  }

  const std::span<const Vec3> polygon_;
  const Vec3 normal_;
  std::vector<uint32_t> rest_;
};

// Whether the segments cross each other; meeting at an end doesn't count.
bool DoCross(Vec3 a, Vec3 b, Vec3 c, Vec3 d, Vec3 normal) {
  const auto side = [&](Vec3 p, Vec3 q, Vec3 r) { return Dot(Cross(q - p, r - p), normal); };
  return side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0;
}

bool IsConvex(std::span<const Vec3> polygon, Vec3 normal) {
  const size_t count = polygon.size();
  for (size_t i = 0; i < count; ++i) {
    const Vec3 corner = polygon[(i + 1) % count];
    if (Dot(Cross(corner - polygon[i], polygon[(i + 2) % count] - corner), normal) < 0) return false;
  }
  return true;
}

}  // namespace

void Triangulate(std::span<const Vec3> polygon, std::vector<uint32_t>& corners) {
  if (polygon.size() < 3) return;
  const Vec3 area = polygon.size() > 3 ? AreaOf(polygon) : Vec3();
  if (polygon.size() > 4 && polygon.size() <= kMostCorners) return EarCutter(polygon, area).Cut(corners);
  if (polygon.size() == 4 && !IsConvex(polygon, area)) return EarCutter(polygon, area).Cut(corners);
  for (uint32_t i = 1; i + 1 < polygon.size(); ++i) corners.insert(corners.end(), {0, i, i + 1});
}

std::vector<Vec3> JoinHoles(std::vector<std::vector<Vec3>> polygons) {
  std::vector<Vec3> joined = std::move(polygons.at(0));
  const Vec3 normal = AreaOf(joined);
  polygons[0].clear();
  const auto crosses = [&](const std::vector<Vec3>& polygon, Vec3 from, Vec3 to) {
    for (size_t i = 0; i < polygon.size(); ++i)
      if (DoCross(from, to, polygon[i], polygon[(i + 1) % polygon.size()], normal)) return true;
    return false;
  };
  const auto is_free = [&](Vec3 from, Vec3 to) {
    return !crosses(joined, from, to) &&
           std::none_of(polygons.begin(), polygons.end(), [&](const auto& hole) { return crosses(hole, from, to); });
  };
  for (size_t h = 1; h < polygons.size(); ++h) {
    std::vector<Vec3>& hole = polygons[h];
    if (hole.size() < 3 || joined.empty()) continue;
    if (Dot(AreaOf(hole), normal) > 0) std::reverse(hole.begin(), hole.end());
    // The shortest cut that crosses nothing.
    struct Cut {
      double length = std::numeric_limits<double>::max();
      size_t from = 0, to = 0;
    } best;
    for (size_t i = 0; i < joined.size(); ++i)
      for (size_t j = 0; j < hole.size(); ++j)
        if (const double length = Distance(joined[i], hole[j]); length < best.length && is_free(joined[i], hole[j]))
          best = {length, i, j};
    std::rotate(hole.begin(), hole.begin() + static_cast<ptrdiff_t>(best.to), hole.end());
    hole.push_back(hole.front());
    hole.push_back(joined[best.from]);
    joined.insert(joined.begin() + static_cast<ptrdiff_t>(best.from) + 1, hole.begin(), hole.end());
    hole.clear();
  }
  return joined;
}

}  // namespace kvn::kernel
