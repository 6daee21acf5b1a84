#include "kernel/engines/mesh_store.h"

#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr size_t kMostTriangles = 500'000;

}  // namespace

MeshStore& MeshStore::Current() {
  static Weak<MeshStore> current;
  if (!current.get()) current = Make<MeshStore>().Release();
  return *current.get();
}

std::shared_ptr<const PartMesh> MeshStore::Find(const BrepData& body) {
  const auto found = places_.find(&body);
  if (found == places_.end()) return nullptr;
  const Place place = found->second;
  if (place->body.get() != &body || !place->shape.IsSame(ShapeOf(body))) {
    Drop(place);
    return nullptr;
  }
  kept_.splice(kept_.begin(), kept_, place);
  return place->mesh;
}

void MeshStore::Keep(const BrepData& body, std::shared_ptr<const PartMesh> mesh) {
  if (const auto old = places_.find(&body); old != places_.end()) Drop(old->second);
  triangles_ += mesh->triangles.size();
  kept_.push_front({&body, &body, ShapeOf(body), std::move(mesh)});
  places_[&body] = kept_.begin();
  while (triangles_ > kMostTriangles) Drop(std::prev(kept_.end()));
}

void MeshStore::Drop(Place place) {
  triangles_ -= place->mesh->triangles.size();
  places_.erase(place->key);
  kept_.erase(place);
}

}  // namespace kvn::kernel
