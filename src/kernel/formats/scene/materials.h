// The styles of a model as the materials and pictures of a scene, each once.
#pragma once

#include <unordered_map>

#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

class SceneMaterials {
 public:
  // Both are added to the scene.
  explicit SceneMaterials(Scene& scene) : scene_(scene) {}

  // kNoIndex for a style that says nothing of surfaces.
  uint32_t Of(const Style& style);

 private:
  SceneMaterial MaterialOf(const Style& style);
  void AddTexture(uint32_t index, SceneMaterial& result);

  Scene& scene_;
  std::unordered_map<Style, uint32_t, HashValues> known_;
  std::unordered_map<const Picture*, uint32_t> pictures_;
};

}  // namespace kvn::kernel
