#include <cmath>

#include "kernel/formats/u3d/resource.h"

namespace kvn::kernel::u3d {
namespace {

constexpr uint32_t kChainIndex = 0;

void PutCounts(BlockWriter& out, const Resource& resource) {
  for (const size_t count : {resource.shading_of.size(), resource.positions.size(), resource.normals.size(),
                             resource.values[0].size(), resource.values[1].size(), resource.values[2].size()})
    out.U32(static_cast<uint32_t>(count));
}

std::string BaseMeshOf(const Resource& mesh) {
  BlockWriter out;
  out.U32(kChainIndex);
  PutCounts(out, mesh);
  for (const auto& value : mesh.positions) out.Put(value);
  for (const auto& value : mesh.normals) out.Put(value);
  for (const auto& values : mesh.values)
    for (const auto& value : values) out.Put(value);
  const auto positions = static_cast<uint32_t>(mesh.positions.size());
  const auto normals = static_cast<uint32_t>(mesh.normals.size());
  uint32_t counts[3];
  for (int i = 0; i < 3; ++i) counts[i] = static_cast<uint32_t>(mesh.values[i].size());
  for (size_t face = 0; face < mesh.shading_of.size(); ++face) {
    const uint32_t shading = mesh.shading_of[face];
    out.Adaptive(1, shading);
    for (int corner = 0; corner < 3; ++corner) {
      out.Range(positions, mesh.positions_of[face][corner]);
      if (mesh.has_normals) out.Range(normals, mesh.normals_of[face][corner]);
      for (uint32_t channel = 0; channel < mesh.channels.size(); ++channel)
        if (mesh.Has(shading, channel))
          out.Range(counts[std::min(channel, Resource::kTexture)], mesh.channels[channel][face][corner]);
    }
  }
  return out.Finish();
}

// Lines and points: each has positions of its own, so that nothing is stored yet where a prediction looks.
class SetWriter {
 public:
  explicit SetWriter(const Resource& set) : set_(set) {}

  std::string Write() {
    out_.U32(kChainIndex);
    out_.U32(0);
    out_.U32(static_cast<uint32_t>(set_.shading_of.size() * set_.kind));
    for (size_t element = 0; element < set_.shading_of.size(); ++element)
      for (int corner = 0; corner < set_.kind; ++corner) {
        AddPosition(set_.positions[set_.positions_of[element][corner]]);
        const bool is_last = corner + 1 == set_.kind;
        out_.Adaptive(1, uint32_t{is_last});  // elements that end here
        if (is_last) AddElement(element);
      }
    return out_.Finish();
  }

 private:
  template <size_t N>
  void AddDifference(uint32_t sign_context, const std::array<uint32_t, N>& contexts, float quant,
                     const std::array<float, N>& difference) {
    uint32_t signs = 0;
    for (size_t i = 0; i < N; ++i) signs |= (difference[i] < 0) << i;
    out_.Adaptive(sign_context, static_cast<uint8_t>(signs));
    for (size_t i = 0; i < N; ++i) out_.Adaptive(contexts[i], Magnitude(difference[i], quant));
  }
  static uint32_t Magnitude(double difference, double quant) {
    return static_cast<uint32_t>(std::min(std::abs(difference) / quant + 0.5, 4e9));
  }

  void AddPosition(const Float3& position) {
    out_.Range(std::max(count_, 1u), count_ > 0 ? count_ - 1 : 0);
    Float3 difference;
    for (int i = 0; i < 3; ++i) difference[i] = position[i] - last_[i];
    AddDifference(20, {21, 22, 23}, set_.position_quant, difference);
    // Readers go on from what they made of it.
    for (int i = 0; i < 3; ++i) {
      const double step = double{set_.position_quant} * Magnitude(difference[i], set_.position_quant);
      last_[i] += static_cast<float>(difference[i] < 0 ? -step : step);
    }
    ++count_;
    out_.Adaptive(40, 0u);  // normals
  }

  void AddElement(size_t element) {
    const uint32_t shading = set_.shading_of[element];
    out_.Adaptive(1, shading);
    if (set_.kind == Resource::Lines) out_.Range(count_ - 1, count_ - 2);
    for (int corner = 0; corner < set_.kind; ++corner) {
      out_.Adaptive(45, 0u);
      if (!set_.Has(shading, Resource::kDiffuse)) continue;
      const Float4& color = set_.values[Resource::kDiffuse][set_.channels[Resource::kDiffuse][element][corner]];
      out_.Adaptive(56, uint8_t{0});  // a new one
      AddDifference(41, {60, 61, 62, 63}, set_.diffuse_quant, Float4{color[2], color[1], color[0], color[3]});
    }
  }

  const Resource& set_;
  BlockWriter out_;
  Float3 last_{};
  uint32_t count_ = 0;
};

}  // namespace

std::string DeclarationOf(const Resource& resource) {
  const bool is_mesh = resource.kind == Resource::Mesh;
  BlockWriter out;
  out.U32(kChainIndex);
  out.U32(is_mesh && !resource.has_normals);
  if (is_mesh) {
    PutCounts(out, resource);
  } else {
    const auto elements = static_cast<uint32_t>(resource.shading_of.size()), corners = elements * resource.kind;
    const bool has_colors = !resource.values[Resource::kDiffuse].empty();
    for (const uint32_t count : {elements, corners, 0u, has_colors ? corners : 0u, 0u, 0u}) out.U32(count);
  }
  out.U32(static_cast<uint32_t>(resource.shadings.size()));
  for (uint32_t i = 0; i < resource.shadings.size(); ++i) {
    const Shading& shading = resource.shadings[i];
    out.U32(shading.has_diffuse | shading.has_specular << 1);
    out.U32(shading.layers);
    for (uint32_t layer = 0; layer < shading.layers; ++layer) out.U32(2);  // dimensions
    out.U32(i);
  }
  constexpr uint32_t kBestQuality = 1000;
  if (is_mesh)  // nothing is left for updates
    for (int i = 0; i < 2; ++i) out.U32(static_cast<uint32_t>(resource.positions.size()));
  for (int i = 0; i < 3; ++i) out.U32(kBestQuality);
  out.Floats(resource.position_quant, resource.normal_quant, resource.texture_quant, resource.diffuse_quant,
             resource.specular_quant);
  if (is_mesh) out.Floats(0.9, 0.5, 0.985);  // how normals would be updated
  else
    for (int i = 0; i < 3; ++i) out.U32(0);
  out.U32(0);  // bones
  return out.Finish();
}

std::string ContinuationOf(const Resource& resource) {
  return resource.kind == Resource::Mesh ? BaseMeshOf(resource) : SetWriter(resource).Write();
}

}  // namespace kvn::kernel::u3d
