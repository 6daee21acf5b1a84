// The materials of an FBX file with their textures.
#pragma once

#include "kernel/formats/fbx/objects.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/shared/neighbours.h"

namespace kvn::kernel {

class FbxMaterials {
 public:
  // What is read is added to the scene.
  FbxMaterials(const FbxObjects& objects, const Neighbours& neighbours, Scene& scene)
      : objects_(objects), neighbours_(neighbours), scene_(scene) {}

  uint32_t Of(const FbxObjects::Link& material);

 private:
  SceneMaterial Read(const FbxObjects::Link& material);
  void SetTexture(const FbxObjects::Link& texture, SceneMaterial& material);
  uint32_t PictureOf(const FbxObjects::Link& texture);

  const FbxObjects& objects_;
  const Neighbours& neighbours_;
  Scene& scene_;
  std::map<int64_t, uint32_t> materials_, pictures_;
};

}  // namespace kvn::kernel
