// How records look: by themselves, as their layer, or as the insert that shows their block.
#pragma once

#include <memory>
#include <unordered_set>
#include <vector>

#include "kernel/formats/dxf/file.h"
#include "kernel/formats/shared/numbered_colors.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::dxf {

// Of lines and texts, in the global table. White ones are black: they were drawn on black, and would vanish on paper.
uint32_t InkOf(const Color& color);
uint32_t InkNumbered(int number);  // none for the numbers that leave the choice to others

struct Look {
  uint32_t color = kNoIndex;    // in the global table, as the others
  uint32_t filling = kNoIndex;  // of hatches, where white stays white and hides what lies below
  uint32_t pattern = kNoIndex;  // of lines
  float width = 0;
  uint8_t transparency = 255;
  uint16_t layer = Graphics::kNone;
  bool is_ink = true;  // black on white and white on black
  bool shown = true;
  auto operator<=>(const Look&) const = default;

  void ApplyTo(GraphicEntity& entity, bool is_face = false) const;
};

// Of a drawing and of all that it shows, whose layers are called "house|walls" there. What it says of these goes before
// what their own files do, unless it leaves the choice to them.
struct LayerTable {
  struct Row {
    Look look;
    bool off = false, frozen = false, is_known = false;
    bool has_others_pattern = false;  // which stands in the other drawing only
  };
  uint16_t Add(std::string name);

  std::vector<Layer> layers;  // in the order of their indexes, as the rows
  std::vector<Row> rows;
  std::unordered_map<std::string, uint16_t> places;  // by name in upper case
  double line_scale = 1;
  bool decides = true;
};

class Looks {
 public:
  // Other drawings show the file by that name.
  explicit Looks(const File& file, const Looks* host = nullptr, std::string name = {});

  // Around it is the look of the insert, which holds for all that the record leaves to it.
  Look Of(const Record& record, const Look& around);
  Look OfSheet() const { return {.color = ink_, .filling = ink_}; }
  // The indexes of layers, named by their handles.
  std::vector<uint16_t> LayersAt(const std::vector<std::string_view>& handles) const;
  const std::vector<Layer>& layers() const { return table_->layers; }

 private:
  uint16_t LayerOf(std::string_view name);
  void ReadColor(const Record& record, Look& look, const Look& of_layer, const Look& around) const;

  const File& file_;
  const uint32_t ink_;
  const std::string name_;
  const std::shared_ptr<LayerTable> table_;
  std::unordered_map<std::string, uint32_t> patterns_;
  std::unordered_map<std::string, uint16_t> places_;  // of layers, by name in upper case
  std::unordered_map<std::string_view, uint16_t> handles_;
  const std::unordered_set<uint64_t> hidden_;  // notes
};

}  // namespace kvn::kernel::dxf
