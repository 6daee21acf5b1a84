// What files say of parts, instances and faces beside their shapes: names, colours, layers.
#pragma once

#include <string>
#include <string_view>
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
  void AddPartName(uint32_t owner, const std::string& name) { Add(owner, Part, {AddUnicode(name)}); }
  void AddBodyName(uint32_t owner, const std::string& name) { Add(owner, Body, {AddUnicode(name)}); }
  void AddDensity(uint32_t owner, double density);  // in kg/m3
  void AddAttributes(uint32_t owner, const std::vector<Ref<Attribute>>& attributes);
  void AddLook(uint32_t owner, const Appearance& look);
  void AddFaceLook(uint32_t face, const Appearance& look);

  // To be called when a part is complete, before the next one gets any.
  void Finish(uint32_t part);

 private:
  enum Kind : uint8_t {
    Color,
    FaceColor,
    Translucency,
    FaceTranslucency,
    AsciiName,
    Name,
    OnLayer,
    Invisible,
    Density,
    Part,
    Body,
    Value,
    kKinds
  };
  struct Definition {
    std::string_view name;
    int type;
    std::string_view owners;
    std::vector<double> fields;
    bool is_inherited;                               // by what splits off
    std::vector<std::string_view> field_names = {};  // those of the modeller have none
  };
  static const Definition& DefinitionOf(Kind kind);

  uint32_t DefinitionNode(Kind kind);
  void Add(uint32_t owner, Kind kind, const std::vector<uint32_t>& fields);
  uint32_t AddUnicode(const std::string& text);
  void AddColors(uint32_t owner, const Appearance& look, Kind color, Kind translucency);

  WrittenNodes& nodes_;
  const std::vector<Layer>& layers_;
  std::array<uint32_t, kKinds> definitions_{};
  std::array<std::vector<uint32_t>, kKinds> of_part_;
};

}  // namespace kvn::kernel::parasolid
