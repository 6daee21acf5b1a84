#include "kernel/tessellation/refine.h"

#include <unordered_map>

#include "kernel/tessellation/triangles.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

class Refiner {
 public:
  Refiner(Tessellation3D& mesh, double max_length) : mesh_(mesh), max_length_(max_length) {}

  void Run() {
    for (TessellationFace& face : mesh_.faces) {
      kind_ = FindTriangleKind(face.triangle_kinds);
      const auto start = static_cast<uint32_t>(triangles_.size()), wire_start = static_cast<uint32_t>(wires_.size());
      count_ = 0;
      ForEachTriangle(mesh_, face, [&](const Triangle& triangle) { Split(triangle.corners); });
      SplitWires(face);
      face.triangulated_start = start;
      face.triangulated_sizes = {count_};
      face.wire_start = wire_start;
    }
    mesh_.triangulated_indexes = std::move(triangles_);
    mesh_.wire_indexes = std::move(wires_);
  }

 private:
  using Middles = std::unordered_map<uint64_t, uint32_t>;

  double LengthOf(uint32_t a, uint32_t b) const { return Distance(mesh_.Point(a), mesh_.Point(b)); }

  // Cuts through the middle of the longest edge. Whether and where an edge is cut depends on its ends alone, so the
  // triangles on both sides agree.
  void Split(const Corner (&corners)[3]) {
    int longest = 0;
    double length = 0;
    for (int i = 0; i < 3; ++i) {
      const double l = LengthOf(corners[i].point, corners[(i + 1) % 3].point);
      if (l > length) length = l, longest = i;
    }
    if (!(length > max_length_)) {
      AppendTriangle(triangles_, *kind_, corners);
      ++count_;
      return;
    }
    const Corner &a = corners[longest], &b = corners[(longest + 1) % 3], &c = corners[(longest + 2) % 3];
    const Corner middle{MiddlePoint(a.point, b.point), MiddleNormal(a.normal, b.normal),
                        MiddleTexture(a.texture, b.texture), 0};
    Split({a, middle, c});
    Split({middle, b, c});
  }

  void SplitWires(TessellationFace& face) {
    size_t entry = 0;
    ForEachEdge(mesh_, face, [&](const EdgeWire& edge) {
      while (face.wire_sizes[entry] & kEndOfLoop) ++entry;
      const size_t begin = wires_.size();
      if (!edge.points.empty()) wires_.push_back(edge.points[0]);
      for (size_t i = 1; i < edge.points.size(); ++i) SplitSegment(edge.points[i - 1], edge.points[i]);
      if (wires_.size() - begin > kMaxEdgePoints) {  // more than its size can tell: as it was
        wires_.resize(begin);
        wires_.insert(wires_.end(), edge.points.begin(), edge.points.end());
      }
      face.wire_sizes[entry++] = static_cast<uint16_t>(wires_.size() - begin);
    });
  }

  void SplitSegment(uint32_t a, uint32_t b) {
    if (!(LengthOf(a, b) > max_length_)) return wires_.push_back(b);
    const uint32_t middle = MiddlePoint(a, b);
    SplitSegment(a, middle);
    SplitSegment(middle, b);
  }

  template <class Make>
  static uint32_t MiddleOf(Middles& middles, uint32_t a, uint32_t b, Make&& make) {
    if (a == b) return a;
    if (a > b) std::swap(a, b);
    const auto [found, is_new] = middles.try_emplace(uint64_t{a} << 32 | b);
    if (is_new) found->second = make(a, b);
    return found->second;
  }
  uint32_t MiddlePoint(uint32_t a, uint32_t b) {
    return MiddleOf(points_, a, b,
                    [&](uint32_t a, uint32_t b) { return mesh_.AddPoint((mesh_.Point(a) + mesh_.Point(b)) * 0.5); });
  }
  uint32_t MiddleNormal(uint32_t a, uint32_t b) {
    return MiddleOf(normals_, a, b, [&](uint32_t a, uint32_t b) {
      const Vec3 n = Normalized(mesh_.Normal(a) + mesh_.Normal(b));
      mesh_.normals.insert(mesh_.normals.end(), {float(n.x), float(n.y), float(n.z)});
      return static_cast<uint32_t>(mesh_.normals.size() - 3);
    });
  }
  uint32_t MiddleTexture(uint32_t a, uint32_t b) {
    return MiddleOf(texture_points_, a, b, [&](uint32_t a, uint32_t b) {
      const Vec2 t = (mesh_.TexturePoint(a) + mesh_.TexturePoint(b)) * 0.5;
      mesh_.texture_coordinates.insert(mesh_.texture_coordinates.end(), {float(t.x), float(t.y)});
      return static_cast<uint32_t>(mesh_.texture_coordinates.size() - 2);
    });
  }

  Tessellation3D& mesh_;
  const double max_length_;
  Middles points_, normals_, texture_points_;
  std::vector<uint32_t> triangles_, wires_;
  const TriangleKind* kind_ = nullptr;  // of the face at hand
  uint32_t count_ = 0;
};

}  // namespace

void SplitLongEdges(Tessellation3D& mesh, double max_length) { Refiner(mesh, max_length).Run(); }

}  // namespace kvn::kernel
