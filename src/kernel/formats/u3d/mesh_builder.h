// Pieces of a resource as meshes whose vertices have all their values together.
#pragma once

#include "kernel/formats/scene/scene.h"
#include "kernel/formats/u3d/resource.h"

namespace kvn::kernel::u3d {

class MeshBuilder {
 public:
  explicit MeshBuilder(const Resource& resource);

  size_t ShadingCount() const { return elements_of_.size(); }
  bool IsUsed(uint32_t shading) const { return !elements_of_[shading].empty(); }
  // The layer is that of the texture.
  SceneMesh Build(uint32_t shading, uint32_t layer);

 private:
  struct Vertex {
    uint32_t normal = 0, color = 0, texture = 0;
    uint32_t next = kNoIndex;  // at the same position
  };

  uint32_t VertexAt(uint32_t element, int corner, SceneMesh& mesh);

  const Resource& resource_;
  std::vector<std::vector<uint32_t>> elements_of_;  // each shading
  std::vector<uint32_t> vertex_at_;                 // each position: the last one there
  std::vector<Vertex> vertices_;
  const std::vector<Corners>*colors_ = nullptr, *texture_ = nullptr;  // of the present shading, when it has them
};

}  // namespace kvn::kernel::u3d
