// The program of a markup's drawing: one checked way through it, and one way to write it.
#pragma once

#include <array>

#include "kernel/fonts/font_key.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {

// The kinds that a header names in its bits 21 to 25, and the two that it doesn't.
enum class Drawing : uint8_t {
  FillPattern = 0,
  Picture = 1,
  Triangles = 2,  // nine coordinates each
  Quads = 3,
  // Blocks: an entry begins one, the next of the same kind ends it.
  FaceView = 6,   // turns to the viewer
  Frame = 7,      // lies in the plane of the screen
  FixedSize = 8,  // keeps its size on the screen
  Symbol = 9,
  Cylinder = 10,
  Color = 11,  // code: a colour index
  LineStipple = 12,
  Font = 13,  // codes: a family index; style << 24 | size << 12 | attributes
  Text = 14,  // code: the number of the text; coordinates: width and height
  Points = 15,
  Polygon = 16,
  LineWidth = 17,
  Polyline = 32,  // three coordinates for each point
  Matrix = 33     // a block with sixteen coordinates where it begins and none where it ends
};

constexpr bool IsBlock(Drawing kind) {
  return kind == Drawing::Matrix || kind == Drawing::FaceView || kind == Drawing::Frame || kind == Drawing::FixedSize;
}

// Whether the coordinates are points of what is to be seen.
constexpr bool HasPoints(Drawing kind) {
  return kind == Drawing::Polyline || kind == Drawing::Triangles || kind == Drawing::Quads ||
         kind == Drawing::Polygon || kind == Drawing::Points || kind == Drawing::FillPattern || kind == Drawing::Symbol;
}

struct DrawingEntry {
  Drawing kind;
  std::span<const uint32_t> codes;
  size_t first_coordinate;
  uint32_t coordinate_count;
};

// Calls f(const DrawingEntry&). False when an entry reaches beyond the end of the codes.
template <class F>
bool ForEachDrawing(std::span<const uint32_t> codes, F&& f) {
  constexpr uint32_t kHasKind = 0x04000000, kIsMatrix = 0x08000000, kCodeCount = 0x000fffff;
  size_t coordinate = 0;
  while (codes.size() >= 2) {
    const uint32_t header = codes[0];
    DrawingEntry entry{Drawing::Polyline, {}, coordinate, codes[1]};
    if (header & kHasKind) entry.kind = static_cast<Drawing>(header >> 21 & 0x1f);
    else if (header & kIsMatrix) entry.kind = Drawing::Matrix;
    // A block counts the codes of what lies within it.
    const size_t own = IsBlock(entry.kind) ? 0 : header & kCodeCount;
    if (own > codes.size() - 2) return false;
    entry.codes = codes.subspan(2, own);
    if (!detail::GoesOn(f, entry)) return false;
    coordinate += entry.coordinate_count;
    codes = codes.subspan(2 + own);
  }
  return true;
}

// Whether the drawing is kept, but not shown.
inline bool IsHidden(const TessellationMarkup& markup) { return markup.behaviour & 1; }

// The numbers that an entry takes, as far as the drawing has them.
inline std::span<const double> CoordinatesOf(const TessellationMarkup& markup, const DrawingEntry& entry) {
  const std::span<const double> all = markup.coordinates;
  const size_t begin = std::min(entry.first_coordinate, all.size());
  return all.subspan(begin, std::min<size_t>(entry.coordinate_count, all.size() - begin));
}

// Of a font entry; nothing when it is too short.
std::optional<fonts::FontKey> FontOf(const DrawingEntry& entry);
std::array<uint32_t, 2> CodesOf(const fonts::FontKey& font);
// Of a text entry; null when the drawing hasn't got it.
const std::string* TextOf(const TessellationMarkup& markup, const DrawingEntry& entry);

// Makes every colour of the drawing the one that the table has there.
void SetColors(TessellationMarkup& markup, uint32_t color_index);

// Appends to a drawing.
class MarkupWriter {
 public:
  explicit MarkupWriter(TessellationMarkup& markup) : markup_(markup) {}

  void SetColor(uint32_t color_index);
  void SetFont(const fonts::FontKey& font);
  void AddText(std::string text, double width, double height);
  // From the origin along x. Capitals are as high as the axes are long; the width counts in these heights.
  void AddTextAt(std::string text, double width, Vec3 origin, Vec3 x, Vec3 y);

  // Points of one polyline, or of triangles, go on until EndShape or until something else is drawn.
  void AddPoint(Drawing shape, Vec3 point);
  void EndShape() { open_shape_ = kNoIndex; }
  // One with these points, also when there are none.
  void AddShape(Drawing shape, std::span<const Vec3> points);
  // How the pattern fills what lies within several loops is its own matter.
  void AddFilling(uint32_t pattern, uint32_t mode, bool flag, std::span<const std::vector<Vec3>> loops);
  // From the origin to (1, 1).
  void AddPicture(uint32_t picture) { Append(Drawing::Picture, std::array{picture}, {}); }

  // What follows is drawn through the matrix, and through those that are still open.
  void BeginMatrix(const Matrix4x4& matrix);
  void EndMatrix();

  // An entry as it is; where it begins.
  size_t Append(Drawing kind, std::span<const uint32_t> codes, std::span<const double> coordinates);

 private:
  void AddNumbers(std::span<const double> numbers);
  void OpenMatrix(const Matrix4x4& matrix);
  void CloseMatrix();

  TessellationMarkup& markup_;
  size_t open_shape_ = kNoIndex, open_matrix_ = 0;  // where their entries begin
  Drawing shape_ = Drawing::Polyline;
  std::vector<Matrix4x4> matrices_;
};

}  // namespace kvn::kernel
