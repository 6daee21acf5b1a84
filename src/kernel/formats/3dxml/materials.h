// The looks of surfaces in a 3DXML file: plain colours, and materials that documents of their own describe.
#pragma once

#include <map>
#include <set>
#include <unordered_map>

#include "kernel/formats/3dxml/package.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

class Materials3dxml {
 public:
  Materials3dxml(Scene& scene, const Neighbours& neighbours) : scene_(scene), neighbours_(neighbours) {}

  // Each answers an index in the scene; kNoIndex where the file has no such material.
  uint32_t Of(const Color& color, float alpha);
  uint32_t Of(const Target3dxml& material);
  bool HasPicture(uint32_t material) const {
    return material < scene_.materials.size() && scene_.materials[material].picture != kNoIndex;
  }

 private:
  struct Domain {
    std::string name;
    Target3dxml file;
  };
  void ReadDocument(const std::string& file);
  SceneMaterial ReadValues(const Domain& domain);
  uint32_t PictureAt(const Target3dxml& picture);

  Scene& scene_;
  const Neighbours& neighbours_;
  std::map<std::array<float, 4>, uint32_t> colors_;
  std::set<std::string> documents_;                         // that have been read
  std::unordered_map<std::string, Domain> domains_;         // the description of a material
  std::unordered_map<std::string, std::string> domain_of_;  // by material
  std::unordered_map<std::string, std::string> pictures_;   // their files
  std::unordered_map<std::string, uint32_t> materials_;
};

}  // namespace kvn::kernel
