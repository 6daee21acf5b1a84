// Records as a model in space: faces as bodies, curves as wires, inserts as occurrences.
#pragma once

#include "kernel/formats/dxf/blocks.h"
#include "kernel/model/items.h"
#include "kernel/tessellation/mesh_parameters.h"

namespace kvn::kernel::dxf {

class SpaceBuilder {
 public:
  SpaceBuilder(BlockBuilder& blocks, const MeshParameters& parameters)
      : content_(blocks.content()), blocks_(blocks), parameters_(parameters) {}

  // An occurrence for each layer of the drawing, and one for each insert. The size is that of the drawing.
  void Fill(ProductOccurrence& root, const Look& around, double size);

 private:
  struct Pieces;
  void Add(const Record& record, std::span<const Record> vertices, const Look& look, Pieces& pieces);
  // These tell whether the record has made anything.
  bool AddCurves(const Record& record, std::span<const Record> vertices, const Look& look, Pieces& pieces);
  bool AddFlat(const Record& record, const Look& look, Pieces& pieces);
  void AddInsert(const Record& record, const Look& look, ProductOccurrence& node);
  void LowerAreas(double size);
  ProductOccurrence* DefinitionOf(const Block& block, const Look& around);  // null when it shows nothing

  Content& content_;
  BlockBuilder& blocks_;
  const MeshParameters& parameters_;
  std::unordered_map<const Record*, double> depths_;  // of areas that others may cover
  std::map<std::pair<const Block*, Look>, Ref<ProductOccurrence>> definitions_;
};

}  // namespace kvn::kernel::dxf
