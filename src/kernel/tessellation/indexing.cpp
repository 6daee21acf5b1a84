#include "kernel/tessellation/indexing.h"

#include <algorithm>
#include <numbers>

#include "kernel/tessellation/point_merger.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

constexpr double kMergeTolerance = 1e-6;

// Merges triples of numbers. Returns for each the index of the one that stands for it.
template <class Number>
std::vector<uint32_t> Merge(std::span<const Number> triples, PointMerger& merger) {
  std::vector<uint32_t> new_indexes;
  new_indexes.reserve(triples.size() / 3);
  for (size_t i = 0; i + 2 < triples.size(); i += 3)
    new_indexes.push_back(3 * merger.Add({double(triples[i]), double(triples[i + 1]), double(triples[i + 2])}));
  return new_indexes;
}

void SetNormals(Tessellation3D& mesh, const std::vector<Vec3>& normals) {
  mesh.normals.clear();
  mesh.normals.reserve(3 * normals.size());
  for (const Vec3& n : normals)
    for (double value : {n.x, n.y, n.z}) mesh.normals.push_back(static_cast<float>(value));
}

uint32_t NewIndex(const std::vector<uint32_t>& new_indexes, uint32_t old) {
  return old % 3 == 0 && old / 3 < new_indexes.size() ? new_indexes[old / 3] : old;
}

// Calls f(group, words), where words are the group's own in the mesh, to be changed. The groups are read from a copy:
// faces may share their words.
template <class F>
void EditGroups(Tessellation3D& mesh, F&& f) {
  const std::vector<uint32_t> original = mesh.triangulated_indexes;
  for (const TessellationFace& face : mesh.faces) {
    if (face.triangulated_start > original.size()) continue;
    const std::span<const uint32_t> words = std::span(original).subspan(face.triangulated_start);
    ForEachGroup({face.triangle_kinds, face.triangulated_sizes, words},
                 [&](const TriangleGroup& group, const TriangleKind&) {
                   f(face, group, &mesh.triangulated_indexes[group.words - original.data()]);
                 });
  }
}

// --- normals from triangles

// The triangles around each point, also around points that coincide without being one.
class Surroundings {
 public:
  explicit Surroundings(const Tessellation3D& mesh) {
    PointMerger merger(kMergeTolerance, mesh.PointCount());
    places_.reserve(mesh.PointCount());
    for (size_t i = 0; i < mesh.PointCount(); ++i) places_.push_back(merger.Add(mesh.Point(uint32_t(3 * i))));
    starts_.assign(merger.points().size() + 1, 0);
    for (const TessellationFace& face : mesh.faces)
      ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
        for (const Corner& corner : triangle.corners) ++starts_[places_[corner.point / 3]];
      });
    for (uint32_t sum = 0; uint32_t & start : starts_) start = sum += start;
    facets_.resize(starts_.back());
    for (const TessellationFace& face : mesh.faces)
      ForEachTriangle(mesh, face, [&](const Triangle& triangle) { Add(mesh, triangle); });
  }

  // What the triangles around the point that are turned less than the crease angle against the given one make together.
  Vec3 Smooth(uint32_t point, Vec3 own, double min_cosine) const {
    const uint32_t place = places_[point / 3], begin = starts_[place], end = starts_[place + 1];
    if (end - begin > kMostNeighbours) return own;
    Vec3 sum;
    for (uint32_t i = begin; i < end; ++i)
      if (Dot(facets_[i].normal, own) >= min_cosine) sum += facets_[i].normal * facets_[i].angle;
    return Dot(sum, sum) > 0 ? Normalized(sum) : own;
  }

 private:
  // Where more triangles meet, as at the tip of a cone, a common normal says nothing.
  static constexpr uint32_t kMostNeighbours = 256;
  struct Facet {
    Vec3 normal;
    double angle;  // of the corner at the point: how much this triangle counts
  };

  void Add(const Tessellation3D& mesh, const Triangle& triangle) {
    const Vec3 normal = FacetNormal(mesh, triangle);
    for (int i = 0; i < 3; ++i) {
      const Vec3 p = mesh.Point(triangle.corners[i].point);
      const Vec3 a = Normalized(mesh.Point(triangle.corners[(i + 1) % 3].point) - p);
      const Vec3 b = Normalized(mesh.Point(triangle.corners[(i + 2) % 3].point) - p);
      facets_[--starts_[places_[triangle.corners[i].point / 3]]] = {normal, std::acos(std::clamp(Dot(a, b), -1., 1.))};
    }
  }

  std::vector<uint32_t> places_;  // of each point
  std::vector<uint32_t> starts_;  // of each place, in the facets
  std::vector<Facet> facets_;
};

}  // namespace

void SetMergedPoints(Tessellation3D& mesh, std::span<const double> coordinates) {
  PointMerger merged_points(kMergeTolerance, coordinates.size() / 3);
  PointMerger merged_normals(kMergeTolerance, mesh.normals.size() / 3);
  const std::vector<uint32_t> points = Merge(coordinates, merged_points);
  const std::vector<uint32_t> normals = Merge(std::span<const float>(mesh.normals), merged_normals);
  mesh.SetPoints(merged_points.points());
  SetNormals(mesh, merged_normals.points());
  EditGroups(mesh, [&](const TessellationFace&, const TriangleGroup& group, uint32_t* words) {
    if (group.one_normal) *words = NewIndex(normals, *words), ++words;
    for (uint32_t i = 0; i < group.size; ++i, words += group.stride) {
      if (!group.one_normal) words[0] = NewIndex(normals, words[0]);
      words[group.stride - 1] = NewIndex(points, words[group.stride - 1]);
    }
  });
}

void ComputeNormals(Tessellation3D& mesh) {
  constexpr double kUsualCreaseAngle = 40;
  const double angle = mesh.crease_angle < 0 ? kUsualCreaseAngle : mesh.crease_angle;
  const double min_cosine = std::cos(std::min(angle, 180.) * std::numbers::pi / 180) - 1e-9;
  const Surroundings surroundings(mesh);
  PointMerger normals(kMergeTolerance, mesh.PointCount());

  const TessellationFace* current = nullptr;
  std::vector<Vec3> facets;  // at each corner of the current face, from the triangles of its own group
  EditGroups(mesh, [&](const TessellationFace& face, const TriangleGroup& group, uint32_t* words) {
    if (current != &face) {
      current = &face;
      facets.clear();
      ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
        const Vec3 normal = FacetNormal(mesh, triangle);
        for (const Corner& corner : triangle.corners) {
          if (corner.number >= facets.size()) facets.resize(corner.number + 1);
          facets[corner.number] += normal;
        }
      });
    }
    const auto facet = [&](uint32_t corner) { return corner < facets.size() ? facets[corner] : Vec3(); };
    if (group.one_normal) {
      Vec3 sum;
      for (uint32_t i = 0; i < group.size; ++i) sum += facet(group.first_corner + i);
      *words = 3 * normals.Add(Normalized(sum));
      return;
    }
    for (uint32_t i = 0; i < group.size; ++i) {
      const uint32_t point = group[i].point;
      const Vec3 own = Normalized(facet(group.first_corner + i));
      if (mesh.HasPoint(point)) words[i * group.stride] = 3 * normals.Add(surroundings.Smooth(point, own, min_cosine));
    }
  });
  SetNormals(mesh, normals.points());
}

}  // namespace kvn::kernel
