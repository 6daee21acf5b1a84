// A loaded or built model: the root of everything in it.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "kernel/object/entity.h"

namespace kvn::kernel {

class PartDefinition;
class ProductOccurrence;
class RepresentationItem;

class ModelFile final : public Of<Entity, Kind::ModelFile> {
 public:
  ModelFile();
  ~ModelFile() override;

  std::vector<Ref<ProductOccurrence>> roots;
  double unit = 1;  // millimetres per unit of the model
  bool unit_from_cad = false;
  std::vector<uint32_t> modellers;  // format codes of the source systems
  std::string file;                 // what it was read from, or written to last
  bool lacks_files = false;         // that its reader looked for: they aren't components of the tree
  Ref<Entity> bim_data;
  // What its reader has left to do when the files of the components are there. The assembly at the top does it before,
  // too, as far as it can.
  std::function<void()> when_complete;

  // Every occurrence that the roots lead to, each once: itself, its children, its prototype, its external data.
  std::vector<ProductOccurrence*> Occurrences() const;
  // Every part definition, each once, in the same order.
  std::vector<PartDefinition*> Parts() const;
  // The model's own unit when the CAD file gave it, else the first that an occurrence got from its CAD file.
  std::optional<double> UnitFromCad() const;
};

// A model whose only part holds the item.
Ref<ModelFile> ModelAround(RepresentationItem& item);

}  // namespace kvn::kernel
