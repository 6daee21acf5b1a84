#include "kernel/tessellation/flat_mesh.h"

#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

template <class Number>
void Push(std::vector<Number>& values, Vec3 v) {
  for (double value : {v.x, v.y, v.z}) values.push_back(static_cast<Number>(value));
}

// One point of the flat mesh for each pair of a point and a normal that corners use.
class Points {
 public:
  Points(const Tessellation3D& mesh, FlatMesh& flat)
      : mesh_(mesh), flat_(flat), has_normals_(!mesh.normals.empty()), first_(mesh.PointCount(), kNoIndex) {
    flat.points.reserve(mesh.coordinates.size());
    if (has_normals_) flat.normals.reserve(mesh.coordinates.size());
  }

  uint32_t IndexOf(const Triangle& triangle, const Corner& corner) {
    const uint32_t normal = has_normals_ ? corner.normal : 0;
    uint32_t& first = first_[corner.point / 3];
    for (uint32_t i = first; i != kNoIndex; i = made_[i].next)
      if (made_[i].normal == normal && normal != kNoIndex) return 3 * i;
    const auto number = static_cast<uint32_t>(made_.size());
    made_.push_back({normal, first});
    first = number;
    Push(flat_.points, mesh_.Point(corner.point));
    if (has_normals_) Push(flat_.normals, NormalOf(mesh_, triangle, corner));
    return 3 * number;
  }

 private:
  struct Made {
    uint32_t normal, next;  // next: made of the same point
  };
  const Tessellation3D& mesh_;
  FlatMesh& flat_;
  bool has_normals_;
  std::vector<uint32_t> first_;
  std::vector<Made> made_;
};

}  // namespace

std::optional<FlatMesh> Flatten(const Tessellation3D& mesh) {
  FlatMesh flat;
  flat.texture_coordinates = mesh.texture_coordinates;
  Points points(mesh, flat);
  const bool has_styles = std::any_of(mesh.faces.begin(), mesh.faces.end(),
                                      [](const TessellationFace& face) { return !face.styles.empty(); });
  for (const TessellationFace& face : mesh.faces) {
    const size_t begin = flat.indexes.size(), texture_begin = flat.texture_indexes.size();
    const bool complete = ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      for (const Corner& corner : triangle.corners) {
        flat.indexes.push_back(points.IndexOf(triangle, corner));
        if (corner.texture != kNoIndex) flat.texture_indexes.push_back(corner.texture);
      }
    });
    if (!complete) return std::nullopt;
    flat.face_sizes.push_back(static_cast<uint32_t>(flat.indexes.size() - begin));
    flat.face_texture_sizes.push_back(static_cast<uint32_t>(flat.texture_indexes.size() - texture_begin));
    if (has_styles) flat.face_styles.push_back(face.styles.empty() ? Graphics::kNone : face.styles[0]);
  }
  return flat;
}

}  // namespace kvn::kernel
