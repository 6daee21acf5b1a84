// The colours of an IFC file.
#pragma once

#include "kernel/formats/ifc/relations.h"
#include "kernel/formats/shape_items.h"

namespace kvn::kernel {

class IfcLooks {
 public:
  IfcLooks(const IfcFile& file, const IfcRelations& relations) : file_(file), relations_(relations) {}

  Look OfItem(uint32_t item) const;        // of a representation item
  Look OfMaterial(uint32_t object) const;  // of what an object is made of

 private:
  Look OfStyles(const IfcValue& styles, int depth) const;
  Look OfMaterials(uint32_t material, int depth) const;

  const IfcFile& file_;
  const IfcRelations& relations_;
};

}  // namespace kvn::kernel
