#include "kernel/engines/mesh_store.h"

#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr size_t kMostTriangles = 500'000;

}  // namespace

MeshStore& MeshStore::Current() {
  static auto& store = *new MeshStore;  // outlives every static object
  return store;
}

std::shared_ptr<const PartMesh> MeshStore::Find(const BrepData& body) {
  const TopoDS_Shape shape = ShapeOf(body);
  const std::lock_guard lock(mutex_);
  const auto found = places_.find(&body);
  if (found == places_.end()) return nullptr;
  const Place place = found->second;
  if (place->body.get() != &body || !place->shape.IsSame(shape)) {
    Drop(place);
    return nullptr;
  }
  kept_.splice(kept_.begin(), kept_, place);
  return place->mesh;
}

void MeshStore::Keep(const BrepData& body, std::shared_ptr<const PartMesh> mesh) {
  const TopoDS_Shape shape = ShapeOf(body);
  const std::lock_guard lock(mutex_);
  if (const auto old = places_.find(&body); old != places_.end()) Drop(old->second);
  triangles_ += mesh->triangles.size();
  kept_.push_front({&body, &body, shape, std::move(mesh)});
  places_[&body] = kept_.begin();
  while (triangles_ > kMostTriangles) Drop(std::prev(kept_.end()));
}

void MeshStore::DropAbandoned() {
  const std::lock_guard lock(mutex_);
  for (Place place = kept_.begin(); place != kept_.end();)
    if (const Place next = std::next(place); place->body.get()) place = next;
    else Drop(place), place = next;
}

void MeshStore::Drop(Place place) {
  triangles_ -= place->mesh->triangles.size();
  places_.erase(place->key);
  kept_.erase(place);
}

}  // namespace kvn::kernel
