// For the player of drawing commands only: how their records lie in a file.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::emf {

// Those that are played.
enum RecordKind : uint32_t {
  kHeader = 1,
  kPolyBezier = 2,
  // Names without a value count on from the one before, so kPolygon is 3 and kSetViewportOrigin
  // 12. A name put between them would shift those after it, up to the next one with a number of
  // its own.
  kPolygon,
  kPolyline,
  kPolyBezierTo,
  kPolylineTo,
  kPolyPolyline,
  kPolyPolygon,
  kSetWindowExtent,
  kSetWindowOrigin,
  kSetViewportExtent,
  kSetViewportOrigin,
  kEndOfFile = 14,
  kSetMapMode = 17,
  kSetFillMode = 19,
  kSetTextAlign = 22,
  kSetTextColor = 24,
  kMoveTo = 27,
  kExcludeClip = 29,
  kIntersectClip = 30,
  kScaleViewport = 31,
  kScaleWindow = 32,
  kSave = 33,
  kRestore = 34,
  kSetTransform = 35,
  kModifyTransform = 36,
  kSelectObject = 37,
  kCreatePen = 38,
  kCreateBrush = 39,
  kDeleteObject = 40,
  kAngleArc = 41,
  kEllipse = 42,
  kRectangle = 43,
  kRoundRectangle = 44,
  kArc = 45,
  kChord = 46,
  kPie = 47,
  kLineTo = 54,
  kArcTo = 55,
  kPolyDraw = 56,
  kSetArcDirection = 57,
  kSetMiterLimit = 58,
  kBeginPath = 59,
  kEndPath = 60,
  kCloseFigure = 61,
  kFillPath = 62,
  kStrokeAndFillPath = 63,
  kStrokePath = 64,
  kSelectClipPath = 67,
  kAbortPath = 68,
  kFillRegion = 71,
  kPaintRegion = 74,
  kSelectClipRegion = 75,
  kBitBlt = 76,
  kStretchBlt = 77,
  kMaskBlt = 78,
  kDibToDevice = 80,
  kStretchDib = 81,
  kCreateFont = 82,
  kTextA = 83,
  kTextW = 84,
  // The same counting again: kPolygon16 is 86 and kPolyDraw16 is 92.
  kPolyBezier16 = 85,
  kPolygon16,
  kPolyline16,
  kPolyBezierTo16,
  kPolylineTo16,
  kPolyPolyline16,
  kPolyPolygon16,
  kPolyDraw16,
  kCreateMonoBrush = 93,
  kCreateDibBrush = 94,
  kCreateExtendedPen = 95,
  kSmallText = 108,
  kAlphaBlend = 114,
  kTransparentBlt = 116,
  kGradientFill = 118
};

// One record. What lies outside of it reads as 0.
class Record {
 public:
  // Only a view is kept, so the bytes must outlive the record.
  explicit Record(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  template <class T>
  T At(size_t offset) const {
    // The size is compared before the subtraction, which therefore can't wrap. A value that is cut
    // off reads as 0 as a whole: in 10 bytes, four bytes at offset 8 give 0, not half a number.
    // Copying also allows offsets that aren't aligned.
    T value{};
    if (offset <= bytes_.size() && bytes_.size() - offset >= sizeof(T))
      std::memcpy(&value, bytes_.data() + offset, sizeof(T));
    return value;
  }
  uint32_t U32(size_t offset) const { return At<uint32_t>(offset); }
  int32_t I32(size_t offset) const { return At<int32_t>(offset); }
  Vec2 Point(size_t offset) const { return {double(I32(offset)), double(I32(offset + 4))}; }
  Vec2 SmallPoint(size_t offset) const { return {double(At<int16_t>(offset)), double(At<int16_t>(offset + 2))}; }

  // As many of the items from the offset on as there are.
  size_t Count(uint32_t count, size_t offset, size_t item_size) const {
    // Keeps a false count from causing huge loops or buffers: in 60 bytes, items of 4 from offset
    // 52 are at most 2, whatever the file claims. The item size must not be 0.
    return offset >= bytes_.size() ? 0 : std::min<size_t>(count, (bytes_.size() - offset) / item_size);
  }
  // All or nothing, unlike Count: a part that runs past the end is empty, not shortened.
  std::span<const uint8_t> Part(uint32_t offset, uint32_t size) const {
    if (offset > bytes_.size() || size > bytes_.size() - offset) return {};
    return bytes_.subspan(offset, size);
  }

 private:
  std::span<const uint8_t> bytes_;
};

}  // namespace kvn::kernel::emf
