// Packed meshes in glTF files (KHR_draco_mesh_compression).
#pragma once

#include <memory>

#include "kernel/formats/gltf/buffers.h"

namespace draco {
class Mesh;
}

namespace kvn::kernel {

class DracoMesh {
 public:
  // Null for a piece that isn't packed. Throws ReadFailure when it can't be unpacked.
  static std::unique_ptr<const DracoMesh> Of(const JsonValue& piece, const GltfBuffers& buffers);

  bool Has(std::string_view attribute) const { return static_cast<bool>(names_[attribute]); }
  std::vector<float> Floats(std::string_view attribute, uint32_t dimension) const;
  std::vector<uint32_t> Indexes() const;

 private:
  DracoMesh(const JsonValue& names, std::shared_ptr<const draco::Mesh> mesh) : names_(names), mesh_(std::move(mesh)) {}

  const JsonValue& names_;  // of the attributes, each with its number
  std::shared_ptr<const draco::Mesh> mesh_;
};

}  // namespace kvn::kernel
