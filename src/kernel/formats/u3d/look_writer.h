// Shaders, materials and textures of a U3D file, from the materials and pictures of a scene.
#pragma once

#include "kernel/formats/scene/output.h"
#include "kernel/formats/u3d/blocks.h"
#include "kernel/formats/u3d/item_geometry.h"

namespace kvn::kernel::u3d {

class LookWriter {
 public:
  explicit LookWriter(const Scene& scene) : scene_(scene) {}

  // The name of the shader for elements of such a look. Lines and points take no light.
  std::string ShaderOf(const Look& look, bool is_lit);
  // Writes all looks that were asked for, when the scene has its materials and pictures.
  void Write(Sections& file);

 private:
  struct Shader {
    Look look;
    bool is_lit;
  };

  void AddShader(const Shader& shader, uint32_t number, Sections& file);
  void AddMaterial(const SceneMaterial* material, bool is_lit, const std::string& name, Sections& file);
  void AddPicture(const PictureValues& picture, const std::string& name, Sections& file);

  const Scene& scene_;
  std::vector<Shader> shaders_;
  std::unordered_map<uint64_t, uint32_t> known_;
  UniqueNames material_names_;
};

}  // namespace kvn::kernel::u3d
