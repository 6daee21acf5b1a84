// Meshes of glTF files that change their shape: as they stand before any animation.
#pragma once

#include <functional>

#include "kernel/formats/gltf/buffers.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class GltfDeformations {
 public:
  // The places are those of the nodes in the scene, and all known before the first node is asked for.
  GltfDeformations(const JsonValue& document, const GltfBuffers& buffers, const std::vector<Matrix4x4>& places)
      : document_(document), buffers_(buffers), places_(places) {}

  // False for nodes that show their meshes as these are stored.
  bool Has(uint32_t node);
  // The points are those of a piece of the mesh that the node shows. Its attributes may be packed.
  using Attributes = std::function<std::vector<float>(const std::string& name, uint32_t dimension)>;
  void Apply(uint32_t node, const JsonValue& piece, const Attributes& attributes, std::vector<float>& points);

 private:
  // How much each shape counts that is mixed into the mesh.
  const JsonValue& WeightsOf(uint32_t node) const;
  // What each joint of the node's skin does to a point, on its way into the scene. Many nodes may share a skin.
  const std::vector<Matrix4x4>& JointsOf(uint32_t node);

  const JsonValue& document_;
  const GltfBuffers& buffers_;
  const std::vector<Matrix4x4>& places_;
  std::map<uint32_t, std::vector<Matrix4x4>> joints_;  // by skin
};

}  // namespace kvn::kernel
