#include "kernel/formats/shared/polygon.h"

#include <algorithm>
#include <numeric>

#include "kernel/tessellation/polygon_mesh.h"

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

bool Triangulate(const std::vector<std::vector<Vec3>>& outlines, std::vector<uint32_t>& corners) {
  if (outlines.empty() || outlines[0].size() < 3) return false;
  const Vec3 origin = outlines[0][0], z = Normalized(AreaOf(outlines[0]));
  const Vec3 x = Normalized(Cross(std::abs(z.x) < 0.9 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}, z)), y = Cross(z, x);
  PolygonMesh mesh;
  std::vector<std::vector<int>> loops;
  for (const std::vector<Vec3>& outline : outlines) {
    std::vector<int> loop;
    for (const Vec3 point : outline) {
      loop.push_back(static_cast<int>(mesh.points.size()));
      mesh.points.emplace_back(Dot(point - origin, x), Dot(point - origin, y));
    }
    if (loop.size() < 3) continue;
    if (!loops.empty() && Dot(AreaOf(outline), z) > 0) std::ranges::reverse(loop);
    loops.push_back(std::move(loop));
  }
  if (!mesh.Fill(std::move(loops))) return false;
  for (const PolygonMesh::Triangle& triangle : mesh.triangles)
    corners.insert(corners.end(), std::begin(triangle.corners), std::end(triangle.corners));
  return true;
}

}  // namespace kvn::kernel
