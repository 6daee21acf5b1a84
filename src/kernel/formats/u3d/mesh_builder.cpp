#include "kernel/formats/u3d/mesh_builder.h"

namespace kvn::kernel::u3d {

MeshBuilder::MeshBuilder(const Resource& resource)
    : resource_(resource), elements_of_(resource.shadings.size()), vertex_at_(resource.positions.size(), kNoIndex) {
  for (uint32_t i = 0; i < resource.shading_of.size(); ++i) elements_of_[resource.shading_of[i]].push_back(i);
}

SceneMesh MeshBuilder::Build(uint32_t shading, uint32_t layer) {
  SceneMesh mesh;
  mesh.kind = static_cast<SceneMesh::Kind>(resource_.kind);
  const auto channel = [&](uint32_t number) {
    return resource_.Has(shading, number) ? &resource_.channels[number] : nullptr;
  };
  colors_ = channel(Resource::kDiffuse);
  texture_ = resource_.kind == Resource::Mesh ? channel(Resource::kTexture + layer) : nullptr;
  vertices_.clear();
  const std::vector<uint32_t>& elements = elements_of_[shading];
  mesh.indexes.reserve(elements.size() * resource_.kind);
  for (const uint32_t element : elements)
    for (int corner = 0; corner < resource_.kind; ++corner) mesh.indexes.push_back(VertexAt(element, corner, mesh));
  for (const uint32_t element : elements)
    for (int corner = 0; corner < resource_.kind; ++corner)
      vertex_at_[resource_.positions_of[element][corner]] = kNoIndex;
  return mesh;
}

uint32_t MeshBuilder::VertexAt(uint32_t element, int corner, SceneMesh& mesh) {
  uint32_t& last = vertex_at_[resource_.positions_of[element][corner]];
  Vertex vertex;
  if (resource_.has_normals) vertex.normal = resource_.normals_of[element][corner];
  if (colors_) vertex.color = (*colors_)[element][corner];
  if (texture_) vertex.texture = (*texture_)[element][corner];
  for (uint32_t i = last; i != kNoIndex; i = vertices_[i].next) {
    const Vertex& known = vertices_[i];
    if (known.normal == vertex.normal && known.color == vertex.color && known.texture == vertex.texture) return i;
  }
  vertex.next = last;
  last = static_cast<uint32_t>(vertices_.size());
  vertices_.push_back(vertex);

  const auto append = [](auto& values, const auto& value, int count) {
    values.insert(values.end(), value.begin(), value.begin() + count);
  };
  append(mesh.points, resource_.positions[resource_.positions_of[element][corner]], 3);
  if (resource_.has_normals) append(mesh.normals, resource_.normals[vertex.normal], 3);
  if (texture_) append(mesh.texture_points, resource_.values[Resource::kTexture][vertex.texture], 2);
  if (colors_)
    for (const float part : resource_.values[Resource::kDiffuse][vertex.color])
      mesh.colors.push_back(static_cast<uint8_t>(part > 0 ? std::min(part, 1.f) * 255 + 0.5f : 0));
  return last;
}

}  // namespace kvn::kernel::u3d
