// A picture made of triangles and lines with depths, smooth along their edges.
//
// Shapes wait in the bands of rows that they reach into. The bands are drawn one after the other while the picture is
// taken, so the samples of one are all that is ever in memory, and stay in the cache.
#pragma once

#include <optional>
#include <vector>

#include "kernel/render/samples.h"

namespace kvn::kernel {

class Canvas {
 public:
  // The size is in pixels. A plane may cut solids open.
  Canvas(uint32_t width, uint32_t height, Rgba background, const std::optional<ScreenPlane>& cut = {});

  // In samples.
  int width() const { return width_; }
  int height() const { return height_; }

  // At most so many are inside a triangle: none for most triangles of a large model.
  int SamplesAround(const std::array<ScreenPoint, 3>& corners) const;

  // In any order.
  void Draw(const ScreenTriangle& triangle);
  void Draw(const PicturedTriangle& triangle);  // whose picture stays until the last row is taken
  void Draw(const ScreenLine& line);
  void DrawInside(const ScreenTriangle& triangle);  // of a solid; what is seen of it shows the cut

  // Of pixels, from the top; good until the next one is taken.
  const Rgba* NextRow();

 private:
  struct Band {
    std::vector<ScreenTriangle> triangles, insides;
    std::vector<PicturedTriangle> pictured, glass;
    std::vector<ScreenLine> lines;
  };
  static constexpr int kBandHeight = 16;

  // Calls f(band) for those that a triangle reaches into.
  template <class F>
  void ForEachBand(const ScreenTriangle& triangle, F&& f);
  void DrawBand(int number);

  const int width_, height_;
  const std::optional<ScreenPlane> cut_;
  std::vector<Band> bands_;
  Samples samples_;
  std::vector<Rgba> row_;
  int next_row_ = 0;
};

}  // namespace kvn::kernel
