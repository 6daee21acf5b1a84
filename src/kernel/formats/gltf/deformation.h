// Meshes of glTF files that change their shape: as they stand before any animation.
#pragma once

#include "kernel/formats/gltf/buffers.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class GltfDeformation {
 public:
  // The place is that of each node in the scene; the node shows the mesh.
  GltfDeformation(const JsonValue& document, const GltfBuffers& buffers, const std::vector<Matrix4x4>& places,
                  uint32_t node);

  // False for nodes that show their meshes as these are stored.
  bool IsAny() const { return weights_ || !joints_.empty(); }
  // The points are those of a piece of the mesh.
  void Apply(const JsonValue& piece, std::vector<float>& points) const;

 private:
  const GltfBuffers& buffers_;
  const JsonValue& weights_;       // of the shapes that are mixed
  std::vector<Matrix4x4> joints_;  // what each does to a point, in the coordinates of the node
};

}  // namespace kvn::kernel
