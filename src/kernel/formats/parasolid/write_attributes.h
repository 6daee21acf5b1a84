// What files say of parts, instances and faces beside their shapes: names, colours, layers.
#pragma once

#include <string>
#include <vector>

#include "kernel/formats/parasolid/write_nodes.h"
#include "kernel/graphics/cascade.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::parasolid {

class WrittenAttributes {
 public:
  // The layers are those that looks name by their index.
  WrittenAttributes(WrittenNodes& nodes, const std::vector<Layer>& layers) : nodes_(nodes), layers_(layers) {}

  void AddName(uint32_t owner, const std::string& name);
  void AddLook(uint32_t owner, const Appearance& look);
  void AddFaceLook(uint32_t face, const Appearance& look);

  // To be called when a part is complete, before the next one gets any.
  void Finish(uint32_t part);

 private:
  enum Kind : uint8_t { Color, FaceColor, Translucency, FaceTranslucency, AsciiName, Name, OnLayer, Invisible, kKinds };
  struct Definition {
    const char* name;
    int type;
    std::string_view owners;
    std::vector<double> fields;
    bool is_inherited;  // by what splits off
  };
  static const Definition& DefinitionOf(Kind kind);

  void Add(uint32_t owner, Kind kind, const std::vector<double>& fields);
  uint32_t AddUnicode(const std::string& text);
  void AddColors(uint32_t owner, const Appearance& look, Kind color, Kind translucency);

  WrittenNodes& nodes_;
  const std::vector<Layer>& layers_;
  std::array<uint32_t, kKinds> definitions_{};
  std::array<std::vector<uint32_t>, kKinds> of_part_;
};

}  // namespace kvn::kernel::parasolid
