// Textures: a transformation places a picture, a definition says how it is mapped, an application puts it on a
// material.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel {

class TextureTransformation final : public Of<Object, Kind::TextureTransformation> {
 public:
  Matrix4x4 matrix;
  bool is_2d = false;
  bool flip_s = false, flip_t = false;

  // Where a texture point lies in the picture.
  Vec2 Apply(Vec2 point) const {
    const Vec3 placed = matrix.TransformPoint({point.x, point.y, 0});
    return {flip_s ? 1 - placed.x : placed.x, flip_t ? 1 - placed.y : placed.y};
  }
};

// False when an axis is null, or when a two-dimensional matrix leaves the plane.
bool IsTextureMatrix(const Matrix4x4& matrix, bool is_2d);

struct TextureDefinitionValues {
  uint32_t picture = kNoIndex;
  uint8_t dimension = 2;
  uint32_t mapping_type = 0;
  uint32_t mapping_operator = 0;
  Ref<TextureTransformation> operator_transformation;
  uint32_t mapping_attributes = 0;            // bits 0 to 15
  std::vector<double> attribute_intensities;  // one for each bit that is set, from the lowest; or none
  std::vector<uint8_t> attribute_components;  // likewise
  uint32_t function = 0;
  std::array<double, 4> blend{};
  uint8_t applying_mode = 0;
  uint32_t wrapping_s = 0, wrapping_t = 0;
  Ref<TextureTransformation> transformation;
};
class TextureDefinition final : public TableEntry<Kind::TextureDefinition, TextureDefinitionValues> {
  using TableEntry::TableEntry;
};

// Stands in the material table: a style that names it is textured.
struct TextureApplicationValues {
  uint32_t material = kNoIndex;
  uint32_t definition = kNoIndex;
  uint32_t uv_coordinates = 0;
  std::optional<Vec2> vector;
  uint32_t next = kNoIndex;  // another application
};
class TextureApplication final : public TableEntry<Kind::TextureApplication, TextureApplicationValues> {
  using TableEntry::TableEntry;
};

}  // namespace kvn::kernel
