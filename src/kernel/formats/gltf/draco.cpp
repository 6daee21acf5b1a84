#include "kernel/formats/gltf/draco.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wall"
#pragma GCC diagnostic ignored "-Wextra"
#include <draco/compression/decode.h>
#pragma GCC diagnostic pop

#include "kernel/formats/formats.h"

namespace kvn::kernel {

std::unique_ptr<const DracoMesh> DracoMesh::Of(const JsonValue& piece, const GltfBuffers& buffers) {
  const JsonValue& packed = piece["extensions"]["KHR_draco_mesh_compression"];
  if (!packed) return {};
  const std::string_view bytes = buffers.View(packed["bufferView"]);
  draco::DecoderBuffer buffer;
  buffer.Init(bytes.data(), bytes.size());
  auto mesh = draco::Decoder().DecodeMeshFromBuffer(&buffer);
  if (!mesh.ok()) throw ReadFailure{};
  return std::unique_ptr<const DracoMesh>(new DracoMesh(packed["attributes"], std::move(mesh).value()));
}

std::vector<float> DracoMesh::Floats(std::string_view name, uint32_t dimension) const {
  const draco::PointAttribute* const attribute = mesh_->GetAttributeByUniqueId(names_[name].Index());
  if (!attribute) return {};
  std::vector<float> values(size_t{dimension} * mesh_->num_points());
  for (draco::PointIndex i(0); i < mesh_->num_points(); ++i)
    if (!attribute->ConvertValue(attribute->mapped_index(i), static_cast<int8_t>(dimension),
                                 &values[size_t{dimension} * i.value()]))
      throw ReadFailure{};
  return values;
}

std::vector<uint32_t> DracoMesh::Indexes() const {
  std::vector<uint32_t> indexes;
  indexes.reserve(size_t{3} * mesh_->num_faces());
  for (draco::FaceIndex i(0); i < mesh_->num_faces(); ++i)
    for (const draco::PointIndex& point : mesh_->face(i)) indexes.push_back(point.value());
  return indexes;
}

}  // namespace kvn::kernel
