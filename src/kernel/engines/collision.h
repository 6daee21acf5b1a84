// How placed bodies stand to each other: boxes first, then tree against tree, then the exact surfaces where the meshes
// are too coarse to tell.
#pragma once

#include <array>
#include <map>

#include "kernel/engines/projection.h"

namespace kvn::kernel {

class Collision {
 public:
  enum Relation : uint8_t {
    Apart,
    Near,     // nearer than the upper distance, but far enough apart
    TooNear,  // nearer than the distance
    EdgeContact,
    FaceContact,
    Clash,
    FirstInSecond,  // all of it, without a contact
    SecondInFirst,
  };
  struct Pair {
    uint32_t first, second;  // in the order of adding
    Relation relation;
    double distance;
  };

  double distance = 0;        // nearer than that is too near
  double upper_distance = 0;  // pairs that are farther apart aren't reported
  double tolerance = 0.01;    // deeper than that is a clash, farther than that no contact

  void Add(const PlacedMesh& item, uint32_t group) { items_.push_back({item, group}); }
  // Which pairs count: of items of the same group only, or of different groups.
  enum Which : bool { WithinGroups, BetweenGroups };
  std::vector<Pair> Compute(Which which, ProgressScope& progress, int32_t units);

 private:
  struct Item {
    PlacedMesh mesh;
    uint32_t group;
  };
  struct Standing {  // of two items
    Relation relation;
    double distance;
  };
  class Comparison;
  // What the mesh of a part says about its body.
  struct Body {
    bool closed;
    double sag;
  };

  const Body& BodyOf(const PartMesh& part);
  bool IsInside(const PartMesh& part, Vec3 p);
  double ExactDistance(const std::shared_ptr<const PartMesh>& part, Vec3 p, Vec3* nearest = nullptr);

  std::vector<Item> items_;
  std::map<const PartMesh*, Body> bodies_;
  std::map<const PartMesh*, Projection> projections_;
  std::map<std::tuple<const PartMesh*, const PartMesh*, std::array<double, 16>>, Standing> known_;
};

}  // namespace kvn::kernel
