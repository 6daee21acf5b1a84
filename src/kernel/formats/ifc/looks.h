// Colours and layers of an IFC file.
#pragma once

#include <map>

#include "kernel/formats/ifc/relations.h"
#include "kernel/formats/shared/layer_numbers.h"
#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel {

class IfcLooks {
 public:
  IfcLooks(const IfcFile& file, const IfcRelations& relations);

  // The look of a representation item that is shown by others: the nearest first.
  Look OfItem(const std::vector<uint32_t>& users) const;
  // The look of what an object, or its type, is made of.
  Look OfMaterial(uint32_t object) const;
  // One for each face of an item, as far as the file gives them colours of their own.
  std::vector<Look> OfFaces(uint32_t item) const;

  const std::map<std::string, uint16_t>& layers() const { return layers_; }

 private:
  Look OfStyles(const IfcValue& styles, int depth) const;
  Look OfMaterials(uint32_t material, int depth) const;
  std::optional<Color> ColorOf(const IfcValue& color) const;

  const IfcFile& file_;
  const IfcRelations& relations_;
  std::map<std::string, uint16_t> layers_;        // numbers by name
  std::unordered_map<uint32_t, Look> on_layers_;  // what lies on them: items and representations
};

}  // namespace kvn::kernel
