#include "kernel/tessellation/borders.h"

#include <algorithm>
#include <unordered_map>

#include "kernel/tessellation/point_merger.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

// The cosines of angles from which on normals count as different: between faces, and within one, as in meshes that
// know no faces.
constexpr double kBetweenFaces = 0.985, kWithinFace = 0.9;

class BorderFinder {
 public:
  explicit BorderFinder(const Tessellation3D& mesh) {
    PointMerger merger(0, mesh.PointCount());
    std::vector<uint32_t> numbers(mesh.PointCount());
    for (uint32_t i = 0; i < numbers.size(); ++i) numbers[i] = merger.Add(mesh.Point(3 * i));
    size_t triangles = 0;
    for (const TessellationFace& face : mesh.faces) ForEachTriangle(mesh, face, [&](const Triangle&) { ++triangles; });
    corners_.reserve(3 * triangles);
    for (uint32_t i = 0; i < mesh.faces.size(); ++i)
      ForEachTriangle(mesh, mesh.faces[i], [&](const Triangle& triangle) {
        for (const Corner& corner : triangle.corners)
          corners_.push_back({numbers[corner.point / 3], i, NormalOf(mesh, triangle, corner)});
      });
    points_ = merger.points();
  }

  std::vector<Border> Find() {
    borders_.assign(corners_.size(), Border::None);
    SortSides();
    for (size_t point = 0; point < points_.size(); ++point) {
      const auto begin = sides_.begin() + starts_[point], end = sides_.begin() + starts_[point + 1];
      std::sort(begin, end, [&](uint32_t a, uint32_t b) { return std::pair(High(a), a) < std::pair(High(b), b); });
      for (auto side = begin; side != end;) {
        const auto next = std::find_if(side, end, [&](uint32_t other) { return High(other) != High(*side); });
        Judge({side, next});
        side = next;
      }
    }
    // Two faces meet sharply or smoothly as a whole, whatever a coarse mesh makes of single places.
    for (const auto& [side, other_face] : between_faces_)
      borders_[side] = sharpness_[PairOf(corners_[side].face, other_face)] > 0 ? Border::Sharp : Border::Smooth;
    return std::move(borders_);
  }

 private:
  struct MeshCorner {
    uint32_t point, face;
    Vec3 normal;
  };

  static uint32_t Next(uint32_t side) { return side % 3 == 2 ? side - 2 : side + 1; }
  uint32_t Low(uint32_t side) const { return std::min(corners_[side].point, corners_[Next(side)].point); }
  uint32_t High(uint32_t side) const { return std::max(corners_[side].point, corners_[Next(side)].point); }
  static uint64_t PairOf(uint32_t a, uint32_t b) { return uint64_t{std::min(a, b)} << 32 | std::max(a, b); }

  // By their lower points.
  void SortSides() {
    starts_.assign(points_.size() + 2, 0);
    const auto count = static_cast<uint32_t>(corners_.size());
    for (uint32_t side = 0; side < count; ++side) ++starts_[Low(side) + 2];
    for (size_t i = 2; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
    sides_.resize(count);
    for (uint32_t side = 0; side < count; ++side) sides_[starts_[Low(side) + 1]++] = side;
  }

  // All sides between the same two points.
  void Judge(std::span<const uint32_t> sides) {
    const uint32_t first = sides[0], face = corners_[first].face;
    if (Low(first) == High(first)) return;
    bool is_smooth = true;
    for (const uint32_t side : sides.subspan(1))
      if (const uint32_t other = corners_[side].face; other != face) {
        const double length = Distance(points_[Low(first)], points_[High(first)]);
        sharpness_[PairOf(face, other)] += AgreeingEnds(first, side, kBetweenFaces) == 2 ? -length : length;
        between_faces_.emplace_back(first, other);
        return;
      } else {
        is_smooth &= AgreeingEnds(first, side, kWithinFace) > 0;
      }
    if (sides.size() == 1 || !is_smooth) borders_[first] = Border::Sharp;
  }

  // At how many ends the normals of two sides agree.
  int AgreeingEnds(uint32_t a, uint32_t b, double cosine) const {
    const bool same_way = corners_[a].point == corners_[b].point;
    const uint32_t b_begin = same_way ? b : Next(b), b_end = same_way ? Next(b) : b;
    return (Dot(corners_[a].normal, corners_[b_begin].normal) >= cosine) +
           (Dot(corners_[Next(a)].normal, corners_[b_end].normal) >= cosine);
  }

  std::vector<Vec3> points_;
  std::vector<MeshCorner> corners_;  // three for each triangle; a side has the number of the corner where it begins
  std::vector<uint32_t> sides_, starts_;
  std::vector<std::pair<uint32_t, uint32_t>> between_faces_;  // a side, and the face beyond it
  std::unordered_map<uint64_t, double> sharpness_;  // of two faces: length of sharp borders less that of smooth
  std::vector<Border> borders_;
};

}  // namespace

std::vector<Border> BordersOf(const Tessellation3D& mesh) { return BorderFinder(mesh).Find(); }

}  // namespace kvn::kernel
