// Geometry as U3D files have it: what the nodes of a file show.
//
// Elements are triangles, lines or points. At each corner an element has a position and may have a normal, a diffuse
// and a specular colour, and a texture point in each of several layers. Which of the last it has is told by its
// shading.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "kernel/formats/u3d/coder.h"

namespace kvn::kernel::u3d {

using Float3 = std::array<float, 3>;
using Float4 = std::array<float, 4>;
using Corners = std::array<uint32_t, 3>;

struct Shading {
  bool has_diffuse = false, has_specular = false;
  uint32_t layers = 0;
};

struct Resource {
  enum Kind : uint8_t { Points = 1, Lines = 2, Mesh = 3 };  // corners of an element
  // Channels are numbered: diffuse, specular, texture layers. All layers share their values.
  static constexpr uint32_t kDiffuse = 0, kSpecular = 1, kTexture = 2;

  bool Has(uint32_t shading, uint32_t channel) const {
    const Shading& of = shadings[shading];
    return channel == kDiffuse    ? of.has_diffuse
           : channel == kSpecular ? of.has_specular
                                  : of.layers > channel - kTexture;
  }
  std::vector<Float4>& ValuesOf(uint32_t channel) { return values[channel < kTexture ? channel : kTexture]; }

  Kind kind = Mesh;
  bool has_normals = true;
  bool has_texture_points = true;  // as line and point sets declare it
  float position_quant = 1, normal_quant = 1, texture_quant = 1, diffuse_quant = 1, specular_quant = 1;
  std::vector<Shading> shadings;
  std::vector<Float3> positions, normals;
  std::vector<Float4> values[3];  // diffuse, specular: red, green, blue, alpha; texture: u, v

  // Of each element.
  std::vector<uint32_t> shading_of;
  std::vector<Corners> positions_of, normals_of;  // the latter only of meshes
  std::vector<std::vector<Corners>> channels;     // as many as any shading has
};

uint32_t CountChannels(const std::vector<Shading>& shadings);

// The data of the blocks behind their names. A mesh goes whole into its base mesh.
std::string DeclarationOf(const Resource& resource);
std::string ContinuationOf(const Resource& resource);

// These throw Unreadable. What a resource has then is of no use.
Resource ReadDeclaration(Resource::Kind kind, BlockReader& in);  // behind the name
void ReadBaseMesh(BlockReader& in, Resource& mesh);              // all behind name and chain index
void ReadSet(BlockReader& in, Resource& set);

// A signed difference to a prediction: one byte of signs, then the magnitudes.
template <size_t N>
std::array<double, N> ReadDifference(BlockReader& in, uint32_t sign_context, const std::array<uint32_t, N>& contexts,
                                     float quant) {
  const uint32_t signs = in.Adaptive<uint8_t>(sign_context);
  std::array<double, N> difference;
  for (size_t i = 0; i < N; ++i) {
    const double magnitude = double{quant} * in.Adaptive(contexts[i]);
    difference[i] = signs >> i & 1 ? -magnitude : magnitude;
  }
  return difference;
}
// Coded colours have blue first.
Float4 ReadColor(BlockReader& in, uint32_t sign_context, float quant, const Float4& prediction);
Float3 ReadPosition(BlockReader& in, float quant, const Float3& prediction);

// Elements take memory: no real file has them for less than this.
constexpr uint32_t kWorkPerElement = 64;

}  // namespace kvn::kernel::u3d
