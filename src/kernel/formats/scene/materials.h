// The styles of a model as the materials and pictures of a scene, each once.
#pragma once

#include <array>
#include <map>
#include <unordered_map>

#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

struct TextureDefinitionValues;
class TextureTransformation;

class SceneMaterials {
 public:
  // Both are added to the scene; of pictures beside the colours only those that the format knows.
  explicit SceneMaterials(Scene& scene, std::vector<MapKind> maps = {}) : scene_(scene), wanted_(std::move(maps)) {}

  // kNoIndex for a style that says nothing of surfaces.
  uint32_t Of(const Style& style);
  // Where a texture point of the model lies in the picture of a material: formats know no transformations.
  Vec2 InPicture(uint32_t material, Vec2 point) const;
  bool MovesPicture(uint32_t material) const { return transformations_.contains(material); }

 private:
  struct Component {
    const Picture* picture = nullptr;  // null for white
    uint32_t place = 0;
    auto operator<=>(const Component&) const = default;
  };
  using Components = std::array<Component, 3>;
  struct Map {
    MapKind kind;
    const Picture* picture;
    float intensity;
  };

  SceneMaterial MaterialOf(const Style& style);
  void AddTextures(uint32_t index, SceneMaterial& result);
  void AddMap(MapKind kind, const std::vector<Map>& known, SceneMaterial& result);
  uint32_t IndexOf(const Picture& picture);
  uint32_t PutTogether(const Components& components);

  Scene& scene_;
  const std::vector<MapKind> wanted_;
  std::unordered_map<Style, uint32_t, HashValues> known_;
  std::unordered_map<uint32_t, const TextureTransformation*> transformations_;  // by material of the scene
  std::unordered_map<const Picture*, uint32_t> pictures_;
  std::map<Components, uint32_t> put_together_;
};

}  // namespace kvn::kernel
