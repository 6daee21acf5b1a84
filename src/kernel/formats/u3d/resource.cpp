#include "kernel/formats/u3d/resource.h"

#include <cmath>

namespace kvn::kernel::u3d {
namespace {

constexpr uint32_t kMaxLayers = 8;

std::vector<Shading> ReadShadings(BlockReader& in) {
  std::vector<Shading> shadings(in.Count(12));
  for (Shading& shading : shadings) {
    const uint32_t attributes = in.U32();
    shading.has_diffuse = attributes & 1, shading.has_specular = attributes & 2;
    shading.layers = in.U32();
    if (shading.layers > kMaxLayers) throw Unreadable{"too many texture layers"};
    in.Skip(4 * shading.layers + 4);  // dimensions, original number
  }
  return shadings;
}

uint32_t ReadShading(BlockReader& in, const Resource& resource) {
  const uint32_t shading = in.Adaptive(1);
  if (shading >= resource.shadings.size()) throw Unreadable{"a shading that is missing"};
  return shading;
}

template <size_t N>
void ReadFloats(BlockReader& in, uint32_t count, std::vector<std::array<float, N>>& values) {
  in.Need(count, sizeof(float) * N);
  values.reserve(count);
  for (uint32_t i = 0; i < count; ++i) values.push_back(in.Get<std::array<float, N>>());
}

// Lines and points, position after position.
class SetReader {
 public:
  SetReader(BlockReader& in, Resource& set) : in_(in), set_(set), colors_(set.values[Resource::kDiffuse]) {}

  void Read() {
    const uint32_t start = in_.U32(), end = in_.U32();
    if (start != set_.positions.size()) throw Unreadable{"a piece that is missing"};
    // Predictions look back at all that is stored already.
    at_position_.resize(start);
    for (size_t i = 0; i < set_.positions_of.size(); ++i) Remember(i);
    for (uint32_t i = start; i < end; ++i) ReadAt(i);
  }

 private:
  struct Stored {
    Float4 sum{};
    uint32_t count = 0;
  };

  void Remember(size_t element) {
    if (!set_.Has(set_.shading_of[element], Resource::kDiffuse)) return;
    for (int corner = 0; corner < set_.kind; ++corner) {
      Stored& stored = at_position_[set_.positions_of[element][corner]];
      const Float4& color = colors_[set_.channels[Resource::kDiffuse][element][corner]];
      for (int j = 0; j < 4; ++j) stored.sum[j] += color[j];
      ++stored.count;
    }
  }

  void ReadAt(uint32_t position) {
    in_.Spend(kWorkPerElement);
    const uint32_t split = in_.Range(std::max(position, 1u));
    if (position > 0 && split >= position) throw Unreadable{"a point that is missing"};
    set_.positions.push_back(ReadPosition(in_, set_.position_quant, position > 0 ? set_.positions[split] : Float3{}));
    for (uint32_t count = in_.Adaptive(40); count > 0; --count) ReadDifference<3>(in_, 41, {42, 43, 44}, 1);
    const size_t first = set_.positions_of.size();
    for (uint32_t count = in_.Adaptive(1); count > 0; --count) ReadElement(position, split, first);
    at_position_.emplace_back();
    for (size_t i = first; i < set_.positions_of.size(); ++i) Remember(i);
  }

  void ReadElement(uint32_t position, uint32_t split, size_t first) {
    in_.Spend(kWorkPerElement);
    const uint32_t shading = ReadShading(in_, set_);
    Corners corners{position, 0, 0}, colors{};
    if (set_.kind == Resource::Lines) {
      corners = {in_.Range(position), position, 0};
      if (corners[0] >= position) throw Unreadable{"a point that is missing"};
    }
    for (int corner = 0; corner < set_.kind; ++corner) {
      in_.Adaptive(45);  // normal
      if (set_.Has(shading, Resource::kDiffuse)) colors[corner] = ReadColorAt(position, split, first);
      if (set_.Has(shading, Resource::kSpecular) && in_.Adaptive<uint8_t>(56) == 0)
        ReadColor(in_, 41, set_.specular_quant, {});
      for (uint32_t layer = 0; set_.has_texture_points && layer < set_.shadings[shading].layers; ++layer)
        if (in_.Adaptive<uint8_t>(39) == 0) ReadDifference<4>(in_, 32, {33, 34, 35, 36}, 1);
    }
    set_.shading_of.push_back(shading);
    set_.positions_of.push_back(corners);
    if (!set_.channels.empty()) set_.channels[Resource::kDiffuse].push_back(colors);
  }

  uint32_t ReadColorAt(uint32_t position, uint32_t split, size_t first) {
    if (in_.Adaptive<uint8_t>(56) == 0)
      colors_.push_back(ReadColor(in_, 41, set_.diffuse_quant, position > 0 ? Prediction(split, first) : Float4{}));
    if (colors_.empty()) throw Unreadable{"a colour that is missing"};
    return static_cast<uint32_t>(colors_.size() - 1);
  }

  // As writers do it, which isn't what the standard says.
  Float4 Prediction(uint32_t split, size_t first) const {
    if (set_.kind == Resource::Lines) {
      Float4 color = at_position_[split].sum;
      for (float& part : color) part *= static_cast<float>(at_position_[split].count);
      return color;
    }
    if (split >= first || !set_.Has(set_.shading_of[split], Resource::kDiffuse)) return {};
    Float4 color = colors_[set_.channels[Resource::kDiffuse][split][0]];
    const float length = std::sqrt(color[0] * color[0] + color[1] * color[1] + color[2] * color[2]);
    for (int i = 0; i < 3 && length > 0; ++i) color[i] /= length;
    return color;
  }

  BlockReader& in_;
  Resource& set_;
  std::vector<Float4>& colors_;
  std::vector<Stored> at_position_;
};

}  // namespace

Float3 ReadPosition(BlockReader& in, float quant, const Float3& prediction) {
  const auto difference = ReadDifference<3>(in, 20, {21, 22, 23}, quant);
  Float3 position;
  for (int i = 0; i < 3; ++i) position[i] = prediction[i] + static_cast<float>(difference[i]);
  return position;
}

Float4 ReadColor(BlockReader& in, uint32_t sign_context, float quant, const Float4& prediction) {
  const auto difference = ReadDifference<4>(in, sign_context, {60, 61, 62, 63}, quant);
  Float4 color = prediction;
  constexpr int kStoredAt[] = {2, 1, 0, 3};
  for (int i = 0; i < 4; ++i) color[i] += static_cast<float>(difference[kStoredAt[i]]);
  return color;
}

uint32_t CountChannels(const std::vector<Shading>& shadings) {
  uint32_t count = 0;
  for (const Shading& shading : shadings)
    count = std::max(count, shading.layers > 0     ? Resource::kTexture + shading.layers
                            : shading.has_specular ? 2
                            : shading.has_diffuse  ? 1
                                                   : 0);
  return count;
}

Resource ReadDeclaration(Resource::Kind kind, BlockReader& in) {
  Resource resource;
  resource.kind = kind;
  in.U32();  // chain index
  const uint32_t attributes = in.U32();
  resource.has_normals = kind == Resource::Mesh && !(attributes & 1);
  in.Skip(5 * 4);  // counts, which nothing here relies on
  resource.has_texture_points = in.U32() > 0;
  resource.shadings = ReadShadings(in);
  resource.channels.resize(CountChannels(resource.shadings));
  in.Skip((kind == Resource::Mesh ? 5 : 3) * 4);  // resolutions, qualities
  for (float* quant : {&resource.position_quant, &resource.normal_quant, &resource.texture_quant,
                       &resource.diffuse_quant, &resource.specular_quant})
    *quant = in.Float();
  return resource;
}

void ReadBaseMesh(BlockReader& in, Resource& mesh) {
  const uint32_t faces = in.U32(), positions = in.U32(), normals = in.U32();
  const uint32_t value_counts[] = {in.U32(), in.U32(), in.U32()};
  ReadFloats(in, positions, mesh.positions);
  ReadFloats(in, normals, mesh.normals);
  for (int i = 0; i < 3; ++i) ReadFloats(in, value_counts[i], mesh.values[i]);

  std::vector<uint32_t> channels;
  for (uint32_t i = 0; i < faces; ++i) {
    in.Spend(kWorkPerElement);
    const uint32_t shading = ReadShading(in, mesh);
    channels.clear();
    for (uint32_t channel = 0; channel < mesh.channels.size(); ++channel) {
      mesh.channels[channel].emplace_back();
      if (mesh.Has(shading, channel)) channels.push_back(channel);
    }
    Corners at_positions, at_normals{};
    for (int corner = 0; corner < 3; ++corner) {
      const auto read = [&](uint32_t limit) {
        const uint32_t index = in.Range(limit);
        if (index >= limit) throw Unreadable{"a point that is missing"};
        return index;
      };
      at_positions[corner] = read(positions);
      if (mesh.has_normals) at_normals[corner] = read(normals);
      for (const uint32_t channel : channels)
        mesh.channels[channel].back()[corner] = read(value_counts[std::min(channel, Resource::kTexture)]);
    }
    mesh.shading_of.push_back(shading);
    mesh.positions_of.push_back(at_positions);
    mesh.normals_of.push_back(at_normals);
  }
}

void ReadSet(BlockReader& in, Resource& set) { SetReader(in, set).Read(); }

}  // namespace kvn::kernel::u3d
