// The nearest places of many bodies for many points: candidates by the tree, then exactly on their faces.
//
//   Projection projection(MeshesOf(bodies, PartMeshes::Exact, progress, 60), true);
//   for (Vec3 point : cloud) Use(projection.Project(point));
#pragma once

#include <optional>

#include "kernel/engines/engine_object.h"
#include "kernel/engines/placed_mesh.h"

namespace kvn::kernel {

class Projection {
 public:
  struct Place {
    uint32_t item = 0, face = 0, triangle = 0;
    Vec3 point;
    Vec2 uv;               // as the surface of the face has it
    double distance = 0;   // negative behind the face
    bool on_edge = false;  // of the face
    double facing = 1;     // how straight the face looks at the point
  };

  explicit Projection(std::vector<PlacedMesh> items);

  bool is_exact = true;                               // else onto the meshes only, which is some times faster
  double limit = std::numeric_limits<double>::max();  // places farther away don't count

  const std::vector<PlacedMesh>& items() const { return items_; }

  // Points in a sensible order, as scanners deliver them, are found faster: each starts from the last.
  std::optional<Place> Project(Vec3 point);
  // Where the way from a point to another, and on as far as the reach, meets a body first. Behind the face that it
  // leaves through, the distance is negative.
  std::optional<Place> Along(Vec3 from, Vec3 to, double reach) const;

 private:
  // A place of a mesh, near a point. Everything is seen from the part: the same tree serves it wherever it stands.
  struct Candidate {
    uint32_t item, triangle;  // the latter in the tree of the part
    double square;            // of the distance
    Vec3 point, from;
  };

  const PartMesh& PartOf(const Candidate& c) const { return *items_[c.item].part; }
  template <class Near>
  void SearchItems(Vec3 p, double square, Near&& near) const;
  std::optional<Candidate> FindNearest(Vec3 p, double reach) const;
  Place OnMesh(const Candidate& c) const;
  Place OnFace(const Candidate& c) const;
  Place Refined(const Candidate& c) const;
  Candidate FacingMost(Candidate nearest) const;
  double SideOf(const Candidate& nearest) const;
  void FindRivals(const Place& best, Vec3 p);
  Place Placed(Place place) const;  // in the model, as the host knows it

  std::vector<PlacedMesh> items_;
  TriangleTree overview_;  // a triangle across the box of each item
  double max_sag_ = 0;
  std::vector<Matrix4x4> back_;
  std::vector<Candidate> rivals_;
  std::optional<Vec3> last_;
};

// A projection that a host holds. It outlives the model that it was made from.
class ProjectionEngine final : public EngineObject {
 public:
  explicit ProjectionEngine(std::vector<PlacedMesh> meshes) : projection(std::move(meshes)) {}

  Projection projection;
  bool has_geometry = true;  // else it was made of tessellations only
  std::vector<Weak<RepresentationItem>> items;
};

}  // namespace kvn::kernel
