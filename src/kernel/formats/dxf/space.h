// Records as a model in space: faces as bodies, curves as wires, inserts as occurrences.
#pragma once

#include "kernel/formats/dxf/blocks.h"
#include "kernel/formats/shared/drawings_in_space.h"
#include "kernel/model/items.h"

namespace kvn::kernel::dxf {

class SpaceBuilder {
 public:
  SpaceBuilder(BlockBuilder& blocks, const MeshParameters& parameters)
      : content_(blocks.content()),
        blocks_(blocks),
        parameters_(parameters),
        has_areas_(content_.file.HasAny("HATCH")) {}

  // An occurrence for each layer of the drawing, and one for each insert.
  AreaPile::Footprint Fill(ProductOccurrence& root, const Look& around);

 private:
  struct Pieces;
  struct Definition {
    Ref<ProductOccurrence> node;  // null when it shows nothing
    AreaPile::Footprint footprint;
  };

  void Add(const Record& record, std::span<const Record> vertices, const Look& look, Pieces& pieces);
  // These tell whether the record has made anything.
  bool AddCurves(const Record& record, std::span<const Record> vertices, const Look& look, Pieces& pieces);
  bool AddFlat(const Record& record, std::span<const Record> vertices, const Look& look, Pieces& pieces,
               bool only_areas = false);
  void AddInsert(const Record& record, const Look& look, AreaPile& areas, std::vector<Ref<ProductOccurrence>>& inserts);
  const Definition* DefinitionOf(const Block& block, const Look& around);  // null when it shows nothing

  Content& content_;
  BlockBuilder& blocks_;
  const MeshParameters& parameters_;
  const bool has_areas_;  // that faces may lie below
  std::map<std::pair<const Block*, Look>, Definition> definitions_;
};

}  // namespace kvn::kernel::dxf
