/*
 * Sorts the nodes of a mesh into those behind the cut, within it and before it. A single plane
 * leaves the mesh as it is. With several, MeshSplitter first cuts a copy wherever two planes are
 * equally high, so that one plane is enough to decide about a triangle, and CutMesh then works on
 * that copy. CutMesh refers to the mesh and the planes it was given, which have to outlive it.
 */
#include "kernel/engines/cut_mesh.h"

#include <algorithm>
#include <array>

namespace kvn::kernel {
namespace {

// The same mesh, cut where one plane takes over from another: then each triangle has to do with one of them only.
class MeshSplitter {
 public:
  explicit MeshSplitter(const PartMesh& mesh) : mesh_(std::make_unique<PartMesh>()) {
    mesh_->points = mesh.points, mesh_->triangles = mesh.triangles, mesh_->edges = mesh.edges;
    mesh_->face_count = mesh.face_count, mesh_->precision = mesh.precision, mesh_->sags = mesh.sags;
  }
  template <class Height>
  void Split(const Height& height);
  std::unique_ptr<const PartMesh> Finish() { return std::move(mesh_); }

 private:
  static MeshTriangle Between(const MeshTriangle& t, const std::array<std::array<double, 3>, 3>& weights,
                              const std::array<uint32_t, 3>& points);

  std::unique_ptr<PartMesh> mesh_;
};

// Its corners are mixed from those of another triangle.
MeshTriangle MeshSplitter::Between(const MeshTriangle& t, const std::array<std::array<double, 3>, 3>& weights,
                                   const std::array<uint32_t, 3>& points) {
  MeshTriangle part{};
  part.face = t.face;
  for (int k = 0; k < 3; ++k) {
    part.points[k] = points[k];
    for (int i = 0; i < 3; ++i)
      part.uv[k] = part.uv[k] + t.uv[i] * weights[k][i], part.normals[k] += t.normals[i] * weights[k][i];
  }
  return part;
}

template <class Height>
void MeshSplitter::Split(const Height& height) {
  PartMesh& mesh = *mesh_;
  std::vector<double> heights;
  for (Vec3 p : mesh.points) {
    const double h = height(p);
    // Nodes close to the plane are taken to lie on it, which avoids slivers and points that all
    // but coincide.
    heights.push_back(std::abs(h) < mesh.precision ? 0 : h);
  }
  ByMeeting<uint32_t> middles;
  const auto middle_of = [&](uint32_t a, uint32_t b) {
    // Both triangles at a side get the same new point, or the mesh would come apart there. The
    // share is taken from the smaller node, whichever way the side is walked: heights of -1 and 3
    // give -1 / (-1 - 3) = 0.25.
    const auto [known, is_new] = middles.try_emplace(Meeting(std::minmax(a, b)), uint32_t(mesh.points.size()));
    if (is_new) {
      const auto [first, last] = known->first;
      const double share = heights[first] / (heights[first] - heights[last]);
      mesh.points.push_back(mesh.points[first] + (mesh.points[last] - mesh.points[first]) * share);
    }
    return known->second;
  };
  const std::vector<MeshTriangle> whole = std::move(mesh.triangles);
  mesh.triangles.clear();
  for (const MeshTriangle& t : whole) {
    // All around the triangle, with the points where the plane meets its sides; both halves are fans.
    struct Corner {
      uint32_t point;
      std::array<double, 3> weights;
      double height;
    };
    std::vector<Corner> ring;
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3;
      const double from = heights[t.points[k]], to = heights[t.points[next]];
      Corner corner{t.points[k], {}, from};
      corner.weights[k] = 1;
      ring.push_back(corner);
      if (from * to >= 0) continue;
      const double share = from / (from - to);
      Corner middle{middle_of(t.points[k], t.points[next]), {}, 0};
      middle.weights[k] = 1 - share, middle.weights[next] = share;
      ring.push_back(middle);
    }
    if (ring.size() == 3) {
      mesh.triangles.push_back(t);
      continue;
    }
    // Heights of -1, 3 and 3 make a ring of five: one corner and the two new points give a
    // triangle below, the new points and two corners give two above. Corners at height 0 belong to
    // both halves. The order of the ring is kept, so the parts turn the same way as the whole.
    for (const double side : {-1., 1.}) {
      std::vector<Corner> half;
      std::ranges::copy_if(ring, std::back_inserter(half), [&](const Corner& c) { return c.height * side >= 0; });
      for (size_t i = 2; i < half.size(); ++i)
        mesh.triangles.push_back(Between(t, {half[0].weights, half[i - 1].weights, half[i].weights},
                                         {half[0].point, half[i - 1].point, half[i].point}));
    }
  }
  std::vector<MeshEdge> edges;
  for (const MeshEdge& side : mesh.edges) {
    // The lookup needs the smaller node first. New points have higher numbers than their ends, so
    // the halves keep to that as well, and the next Split can find them.
    const auto middle = middles.find({side.points[0], side.points[1]});
    if (middle == middles.end()) edges.push_back(side);
    else
      for (const uint32_t end : side.points) edges.push_back({{end, middle->second}, side.edge});  // the newest is last
  }
  std::ranges::sort(edges);
  mesh.edges = std::move(edges);
}

std::unique_ptr<const PartMesh> SplitMesh(const PartMesh& mesh, const std::vector<CutPlanes::Plane>& planes) {
  if (planes.size() == 1) return nullptr;
  MeshSplitter splitter(mesh);
  // Each pair splits what the earlier ones have left; three planes take three rounds.
  for (size_t i = 0; i < planes.size(); ++i)
    for (size_t k = i + 1; k < planes.size(); ++k)
      splitter.Split([&](Vec3 p) { return planes[i].Height(p) - planes[k].Height(p); });
  return splitter.Finish();
}

}  // namespace

size_t CutPlanes::PlaneAt(Vec3 p) const {
  size_t best = 0;
  for (size_t i = 1; i < planes.size(); ++i)
    if ((planes[i].Height(p) > planes[best].Height(p)) == keeps_corner) best = i;
  return best;
}

CutMesh::CutMesh(const PartMesh& mesh, const CutPlanes& planes)
    : planes_(planes), mesh_(mesh), split_(SplitMesh(mesh, planes.planes)) {
  const double precision = 2 * mesh.precision;
  for (Vec3 p : this->mesh().points) {
    const double height = planes_.Height(p);
    heights_.push_back(height);
    // The band is twice the precision to either side: with 0.01, a node at 0.015 is within and one
    // at 0.03 before.
    sides_.push_back(std::abs(height) < precision ? CutSide::Within : height < 0 ? CutSide::Behind : CutSide::Before);
  }
}

size_t CutMesh::PlaneOf(const MeshTriangle& t) const {
  // The centre is asked because corners may lie where two planes are equally high.
  return planes_.PlaneAt((mesh().points[t.points[0]] + mesh().points[t.points[1]] + mesh().points[t.points[2]]) *
                         (1. / 3));
}

bool CutMesh::IsLid(const MeshTriangle& t) const {
  // The sum of the normals has to point towards what goes; a face in the plane that looks the
  // other way has its material on the side that is cut off.
  return std::ranges::all_of(t.points, [&](uint32_t node) { return SideOf(node) == CutSide::Within; }) &&
         Dot(t.normals[0] + t.normals[1] + t.normals[2], planes_.planes[PlaneOf(t)].normal) > 0;
}

}  // namespace kvn::kernel
