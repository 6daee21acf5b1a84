// Records as a model in space: faces as bodies, curves as wires, inserts as occurrences.
#pragma once

#include "kernel/formats/dxf/content.h"
#include "kernel/model/items.h"

namespace kvn::kernel::dxf {

class SpaceBuilder {
 public:
  explicit SpaceBuilder(Content& content) : content_(content) {}

  // An occurrence for each layer, and one for each insert.
  void Fill(ProductOccurrence& root, std::span<const Record> records, const Look& around);

 private:
  struct Pieces;
  void Add(const Record& record, std::span<const Record> vertices, const Look& look, Pieces& pieces);
  void AddInsert(const Record& record, const Look& look, ProductOccurrence& node);
  ProductOccurrence* DefinitionOf(const Block& block, const Look& around);  // null when it shows nothing

  Content& content_;
  std::map<std::pair<const Block*, Look>, Ref<ProductOccurrence>> definitions_;
};

}  // namespace kvn::kernel::dxf
