// Fill patterns: how closed areas are filled. They stand in one table and can be chained.
#pragma once

#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel {

class TessellationMarkup;

class FillPattern : public Of<Entity, Kind::FillPattern> {
 public:
  uint32_t next = kNoIndex;  // drawn too
};

class DottingPattern final : public Of<FillPattern, Kind::DottingPattern> {
 public:
  double pitch = 0;
  bool zig_zag = false;
  uint32_t color = kNoIndex;
};

// A family of parallel lines.
struct HatchLines {
  Vec2 start, direction{1, 0};
  float offset = 0;  // from one line to the next
  uint16_t style = Graphics::kNone;
};

class HatchingPattern final : public Of<FillPattern, Kind::HatchingPattern> {
 public:
  std::vector<HatchLines> lines;
};

class SolidPattern final : public Of<FillPattern, Kind::SolidPattern> {
 public:
  bool has_material = false;
  uint32_t color = kNoIndex;  // a material when has_material is set
};

// A drawing, repeated.
class VPicturePattern final : public Of<FillPattern, Kind::VPicturePattern> {
 public:
  VPicturePattern();
  ~VPicturePattern() override;

  Ref<TessellationMarkup> tessellation;
};

}  // namespace kvn::kernel
