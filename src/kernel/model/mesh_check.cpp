#include "kernel/model/mesh_check.h"

#include <algorithm>
#include <unordered_set>

#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/tessellation/point_merger.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

// Height over longest edge.
constexpr double kThin = 1e-4;

bool IsThin(Vec3 a, Vec3 b, Vec3 c) {
  const double longest = std::max({Distance(a, b), Distance(b, c), Distance(c, a)});
  return Length(Cross(b - a, c - a)) <= kThin * longest * longest;
}

class Checker {
 public:
  explicit Checker(bool solids_only) : solids_only_(solids_only) {}

  void Check(RepresentationItem& item) {
    if (auto* set = As<ItemSet>(&item)) {
      for (const auto& member : set->items()) Check(*member);
    } else if (!solids_only_ || IsSolid(item)) {
      const auto* mesh = As<Tessellation3D>(item.tessellation());
      if (mesh && checked_.insert(mesh).second) Check(*mesh);
    }
  }

  MeshFlaws flaws;

 private:
  static bool IsSolid(const RepresentationItem& item) {
    if (auto* model = As<BrepModel>(&item)) return model->solid;
    auto* poly = As<PolyBrepModel>(&item);
    return poly && poly->closed;
  }

  // Faces have points of their own where they meet, so edges are compared by place.
  void Check(const Tessellation3D& mesh) {
    PointMerger merger(1e-6, mesh.PointCount());
    std::vector<uint64_t> edges;
    const auto add = [&](uint32_t a, uint32_t b) {
      if (a != b) edges.push_back(uint64_t{std::min(a, b)} << 32 | std::max(a, b));
    };
    for (const TessellationFace& face : mesh.faces) {
      ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
        Vec3 points[3];
        uint32_t numbers[3];
        for (int i = 0; i < 3; ++i) {
          points[i] = mesh.Point(triangle.corners[i].point);
          numbers[i] = merger.Add(points[i]);
        }
        flaws.thin_triangles += IsThin(points[0], points[1], points[2]);
        for (int i = 0; i < 3; ++i) add(numbers[i], numbers[(i + 1) % 3]);
      });
    }
    std::ranges::sort(edges);
    for (auto edge = edges.begin(); edge != edges.end();) {
      const auto next = std::find_if(edge, edges.end(), [=](uint64_t other) { return other != *edge; });
      flaws.free_edges += next - edge == 1;
      edge = next;
    }
  }

  bool solids_only_;
  std::unordered_set<const Tessellation3D*> checked_;
};

}  // namespace

MeshFlaws FindMeshFlaws(const ModelFile& model, bool solids_only) {
  Checker checker(solids_only);
  for (PartDefinition* part : model.Parts()) {
    for (const auto& item : part->items) checker.Check(*item);
  }
  return checker.flaws;
}

}  // namespace kvn::kernel
