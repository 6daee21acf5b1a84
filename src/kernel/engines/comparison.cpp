#include "kernel/engines/comparison.h"

#include <algorithm>
#include <set>

#include "kernel/engines/exact_faces.h"

namespace kvn::kernel {

namespace {

// The same corners, one after the other from any of them.
bool AreSame(const TreeTriangle& a, const TreeTriangle& b, double tolerance) {
  for (int turn = 0; turn < 3; ++turn)
    if (Distance(a.corners[0], b.corners[turn]) <= tolerance)
      return Distance(a.corners[1], b.corners[(turn + 1) % 3]) <= tolerance &&
             Distance(a.corners[2], b.corners[(turn + 2) % 3]) <= tolerance;
  return false;
}

}  // namespace

FaceComparison::FaceComparison(std::vector<PlacedMesh> before, std::vector<PlacedMesh> after, double tolerance)
    : exact_{Projection(std::move(before)), Projection(std::move(after))},
      trees_{TriangleTree(TrianglesOf(items(0))), TriangleTree(TrianglesOf(items(1)))},
      tolerance_(tolerance) {
  for (const Projection& side : exact_)
    for (const PlacedMesh& item : side.items()) sag_ = std::max(sag_, 2 * item.part->sag);
}

// What the near triangles of the other side leave of a triangle.
void FaceComparison::FindRest(int side, uint32_t triangle, std::span<const uint32_t> near,
                              std::vector<Polygon>& rest) const {
  const TreeTriangle& t = trees_[side][triangle];
  rest.clear();
  if (std::ranges::any_of(near, [&](uint32_t j) { return AreSame(t, trees_[1 - side][j], tolerance_ / 10); })) return;
  const Vec3 o = t.corners[0], n = Normalized(Cross(t.corners[1] - o, t.corners[2] - o));
  rest.assign(1, Polygon(t.corners, t.corners + 3));
  std::vector<Polygon> next;
  const auto is_sliver = [&](const Polygon& p) {
    double length = 0;
    for (size_t k = 0; k < p.size(); ++k) length += Distance(p[k], p[(k + 1) % p.size()]);
    return 4 * AreaAndCenter(p).first <= std::min(tolerance_, 1e-3) * length;
  };
  for (const uint32_t j : near) {
    const TreeTriangle& other = trees_[1 - side][j];
    // Only as far as it is close, and as it looks from the side of the triangle.
    Polygon cover(other.corners, other.corners + 3);
    for (const double sign : {1., -1.})
      cover = Clipped(cover, [&](Vec3 p) { return tolerance_ + sag_ - sign * Dot(p - o, n); });
    for (Vec3& p : cover) p = p - n * Dot(p - o, n);
    if (cover.empty()) continue;
    next.clear();
    for (const Polygon& piece : rest) {
      const size_t before = next.size();
      Polygon inside = piece;
      for (size_t k = 0; k < cover.size() && !inside.empty(); ++k) {
        const Vec3 c = cover[k], out = Normalized(Cross(cover[(k + 1) % cover.size()] - c, n));
        if (Polygon cut = Clipped(inside, [&](Vec3 p) { return Dot(p - c, out); }); !is_sliver(cut))
          next.push_back(std::move(cut));
        inside = Clipped(inside, [&](Vec3 p) { return -Dot(p - c, out); });
      }
      // Without anything in common the piece stays whole: else it would fall into ever more pieces.
      if (is_sliver(inside)) next.resize(before), next.push_back(piece);
    }
    rest.swap(next);
    if (rest.empty()) return;
  }
}

// From the exact surface here to those there. The face of another part that touches it from the other side is no
// counterpart: then one of those that look the same way must be there too.
bool FaceComparison::Differs(int side, uint32_t triangle, const Polygon& polygon, std::span<const uint32_t> near) {
  const auto here = exact_[side].Project(AreaAndCenter(polygon).second);
  const auto there = here ? exact_[1 - side].Project(here->point) : std::nullopt;
  if (!there || std::abs(there->distance) > tolerance_) return true;
  // Triangles may be folded at rough borders, and have no normal at poles: there the surface tells.
  const PlacedMesh& own = items(side)[trees_[side][triangle].owner];
  const auto& normals = own.part->triangles[trees_[side][triangle].number].normals;
  const Vec3 flat = Normalized(Cross(polygon[1] - polygon[0], polygon.back() - polygon[0])),
             smooth = own.placement.TransformNormal(Normalized(normals[0] + normals[1] + normals[2])),
             normal = NormalAt(1 - side, *there);
  if (std::max(Dot(normal, flat), Dot(normal, smooth)) > -0.5) return false;
  std::set<std::pair<uint32_t, uint32_t>> tried;
  for (const uint32_t j : near) {
    const TreeTriangle& other = trees_[1 - side][j];
    const PlacedMesh& item = items(1 - side)[other.owner];
    const MeshTriangle& t = item.part->triangles[other.number];
    if (!tried.emplace(other.owner, t.face).second) continue;
    const Vec3 point = item.placement.Inverse().TransformPoint(here->point);
    const Vec2 guess = (t.uv[0] + t.uv[1] + t.uv[2]) * (1. / 3);
    if (std::abs(item.part->exact->ProjectorOf(t.face).Project(point, guess).distance) <= tolerance_) return false;
  }
  return true;
}

Vec3 FaceComparison::NormalAt(int side, const Projection::Place& place) const {
  const PlacedMesh& item = items(side)[place.item];
  ExactFaces& faces = *item.part->exact;
  return item.placement.TransformNormal(faces.ProjectorOf(place.face).NormalAt(faces.FromHost(place.face, place.uv)));
}

std::array<FaceComparison::Side, 2> FaceComparison::Compare(ProgressScope& progress, int32_t units) {
  std::vector<std::array<uint32_t, 2>> pairs;
  double gap = tolerance_ + sag_;
  trees_[0].ForEachPair(trees_[1], {}, gap, [&](uint32_t i, uint32_t j) {
    const Vec3 *const a = trees_[0][i].corners, *const b = trees_[1][j].corners;
    const Vec3 n = Cross(a[1] - a[0], a[2] - a[0]), m = Cross(b[1] - b[0], b[2] - b[0]);
    if (Dot(n, m) > 0.9 * Length(n) * Length(m)) pairs.push_back({i, j});
  });
  std::array<Side, 2> sides;
  std::vector<uint32_t> near;
  std::vector<Polygon> rest;
  for (int side = 0; side < 2; ++side) {
    std::vector<uint32_t> starts;  // of the faces of each item
    for (uint32_t item = 0; item < items(side).size(); ++item) {
      starts.push_back(uint32_t(sides[side].size()));
      for (uint32_t face = 0; face < items(side)[item].part->face_count; ++face)
        sides[side].push_back({item, face, {}});
    }
    std::sort(pairs.begin(), pairs.end(), [&](auto& a, auto& b) { return a[side] < b[side]; });
    size_t at = 0;
    ProgressScope phase(progress, units / 2, int32_t(trees_[side].size()));
    for (uint32_t i = 0; i < trees_[side].size(); ++i) {
      for (near.clear(); at < pairs.size() && pairs[at][side] == i; ++at) near.push_back(pairs[at][1 - side]);
      FindRest(side, i, near, rest);
      const TreeTriangle& t = trees_[side][i];
      const uint32_t face = items(side)[t.owner].part->triangles[t.number].face;
      for (Polygon& polygon : rest)
        if (Differs(side, i, polygon, near)) sides[side][starts[t.owner] + face].rest.push_back(std::move(polygon));
      StopIf(phase.Step());
    }
  }
  return sides;
}

}  // namespace kvn::kernel
