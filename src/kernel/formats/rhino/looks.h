// How entities look: by their own colour, that of their layer, or a material.
#pragma once

#include "kernel/formats/load_options.h"
#include "kernel/formats/rhino/file.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/source.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::rhino {

class Looks {
 public:
  Looks(const File& file, const Source& source, const LoadOptions& options);

  enum Kind : uint8_t { Line, Surface, Mesh };  // only the last can show pictures
  void Apply(const Attributes& attributes, Kind kind, GraphicEntity& entity) const;
  // Of a mesh: its texture points as the material wants them.
  void PlaceTexture(const Attributes& attributes, SceneMesh& mesh) const;
  bool IsHidden(const Attributes& attributes) const;
  std::optional<Color> ColorOf(const Attributes& attributes) const;  // while one works on it

  std::vector<Layer> layers;

 private:
  int MaterialOf(const Attributes& attributes) const;  // -1 for none

  const File& file_;
  const bool wants_materials_;
  std::map<int, uint16_t> places_;  // of layers
  std::map<int, size_t> material_places_;
  Scene scene_;                             // materials and their pictures
  std::vector<uint16_t> plain_, textured_;  // their styles
};

}  // namespace kvn::kernel::rhino
