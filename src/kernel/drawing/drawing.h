// Two-dimensional drawings: a model of sheets, on which views show blocks.
#pragma once

#include <string>
#include <variant>
#include <vector>

#include "kernel/drawing/block.h"

namespace kvn::kernel {

class Filter;

// A paper size with a name.
class SheetFormat final : public Of<Object, Kind::SheetFormat> {
 public:
  std::string name;
  Vec2 size;
};

// What is seen of a view, in the coordinates of the sheet.
class ClipFrame final : public Of<Object, Kind::ClipFrame> {
 public:
  std::variant<std::monostate, Domain, Ref<Curve>> shape;
  bool flag1 = false, flag2 = false;
  uint16_t value = 0;
};

// Shows its blocks on a sheet: what lies at the target comes to the place, scaled and turned about it.
class DrawingView final : public Of<GraphicEntity, Kind::DrawingView> {
 public:
  DrawingView();
  ~DrawingView() override;

  int32_t type = -1;  // up to 12; -1 for none
  Ref<ClipFrame> clip_frame;
  Vec2 place, target;
  double scale = 1;
  double angle = 0;                     // in radians
  std::vector<std::string> references;  // names of what it shows
  Ref<DrawingBlock> own_block;
  std::vector<Ref<DrawingBlock>> blocks;
  Ref<Filter> filter;
};

class DrawingSheet final : public Of<GraphicEntity, Kind::DrawingSheet> {
 public:
  Vec2 Size() const { return format ? format->size : size; }

  Ref<SheetFormat> format;
  Vec2 size;    // without a format
  Vec2 corner;  // the lower left one
  double scale = 1;
  bool flag = false;
  uint16_t value1 = 0, value2 = 0;
  Ref<DrawingBlock> own_block;
  std::vector<Ref<DrawingBlock>> blocks;
  std::vector<Ref<DrawingView>> views;
};

class DrawingModel final : public Of<GraphicEntity, Kind::DrawingModel> {
 public:
  std::vector<Ref<DrawingSheet>> sheets;
  uint32_t active_sheet = 0;
};

}  // namespace kvn::kernel
