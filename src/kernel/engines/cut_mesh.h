// A mesh that planes cut: what stays of it, and where each plane decides.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kernel/engines/placed_mesh.h"

namespace kvn::kernel {

// One plane, or several that make a corner together.
struct CutPlanes {
  struct Plane {
    Vec3 origin, normal;  // towards what goes
    double Height(Vec3 p) const { return Dot(p - origin, normal); }
  };
  std::vector<Plane> planes;
  bool keeps_corner = true;  // what stays lies behind all of them, else behind any

  // The plane that decides about a point.
  size_t PlaneAt(Vec3 p) const;
  double Height(Vec3 p) const { return planes[PlaneAt(p)].Height(p); }  // of what stays: below 0
};

// Where the plane meets the mesh: between two nodes, the smaller first, or in one that is given twice.
using Meeting = std::pair<uint32_t, uint32_t>;
struct MeetingHash {
  size_t operator()(const Meeting& m) const { return std::hash<uint64_t>()(uint64_t(m.first) << 32 | m.second); }
};
template <class T>
using ByMeeting = std::unordered_map<Meeting, T, MeetingHash>;

enum class CutSide : int8_t { Behind, Within, Before };  // Behind stays

class CutMesh {
 public:
  CutMesh(const PartMesh& mesh, const CutPlanes& planes);

  const PartMesh& mesh() const { return split_ ? *split_ : mesh_; }
  const CutPlanes& planes() const { return planes_; }
  CutSide SideOf(uint32_t node) const { return sides_[node]; }

  static Meeting Sorted(uint32_t a, uint32_t b) { return {std::min(a, b), std::max(a, b)}; }
  // On the way from one node to another, which is gone.
  Meeting Between(uint32_t kept, uint32_t gone) const {
    return SideOf(gone) == CutSide::Within ? Meeting(gone, gone) : Sorted(kept, gone);
  }
  double ShareBetween(uint32_t kept, uint32_t gone) const {
    return SideOf(gone) == CutSide::Within ? 1 : heights_[kept] / (heights_[kept] - heights_[gone]);
  }
  size_t PlaneOf(const MeshTriangle& t) const;  // each has but one
  bool IsLid(const MeshTriangle& t) const;      // it lies in the plane and closes what is behind

 private:
  const CutPlanes& planes_;
  const PartMesh& mesh_;
  std::unique_ptr<const PartMesh> split_;  // null for a single plane
  std::vector<double> heights_;            // of the nodes
  std::vector<CutSide> sides_;
};

}  // namespace kvn::kernel
