// Meshes that engines made earlier, of bodies that haven't changed since: the next question finds them ready. It keeps
// what was used last, up to half a million triangles. Threads may ask side by side.
#pragma once

#include <TopoDS_Shape.hxx>
#include <list>
#include <mutex>
#include <unordered_map>

#include "kernel/engines/placed_mesh.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {

class MeshStore {
 public:
  // The store of the process.
  static MeshStore& Current();

  std::shared_ptr<const PartMesh> Find(const BrepData& body);  // null for none
  void Keep(const BrepData& body, std::shared_ptr<const PartMesh> mesh);
  void DropAbandoned();  // meshes of bodies that are gone

 private:
  struct Kept {
    Weak<BrepData> body;
    const BrepData* key;
    TopoDS_Shape shape;  // a body that changes gets another one
    std::shared_ptr<const PartMesh> mesh;
  };
  using Place = std::list<Kept>::iterator;
  void Drop(Place place);

  std::mutex mutex_;
  std::list<Kept> kept_;  // what was used last comes first
  std::unordered_map<const BrepData*, Place> places_;
  size_t triangles_ = 0;
};

}  // namespace kvn::kernel
