/*
 * Sorts shapes into bands of 16 rows of samples and draws a band only when its first row of pixels
 * is asked for. The Draw methods and DrawInside copy a shape into each band that it may reach;
 * NextRow lets DrawBand empty the next band into the one buffer of samples and takes a row of
 * pixels from it. All shapes must therefore be added before the first row is taken, as a band is
 * drawn only once.
 */
#include "kernel/render/canvas.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {
namespace {

// The part of a line where a coordinate is between 0 and the size.
void Clip(float ScreenPoint::*coordinate, float size, ScreenLine& line) {
  // Cuts at one border after the other. From x = -10 to 30, the border 0 gives t = 10 / 40 = 0.25,
  // and y and depth move a quarter of the way too. The division is never by zero, since just one
  // end is out. A line with both ends out is left alone, for Draw to drop.
  for (const float border : {0.0f, size}) {
    const bool is_lower = border == 0;
    const float from = line.from.*coordinate, to = line.to.*coordinate;
    const bool from_is_out = is_lower ? from < border : from > border, to_is_out = is_lower ? to < border : to > border;
    if (from_is_out == to_is_out) continue;
    const float t = (border - from) / (to - from);
    const auto at = [&](float from, float to) { return from + t * (to - from); };
    (from_is_out ? line.from : line.to) = {at(line.from.x, line.to.x), at(line.from.y, line.to.y),
                                           at(line.from.depth, line.to.depth)};
  }
}

// Positive when the corners follow each other clockwise on the screen.
float DoubleArea(const ScreenPoint& a, const ScreenPoint& b, const ScreenPoint& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

}  // namespace

Canvas::Canvas(uint32_t width, uint32_t height, Rgba background, const std::optional<ScreenPlane>& cut)
    : width_(static_cast<int>(width) * Samples::kSide),
      height_(static_cast<int>(height) * Samples::kSide),
      cut_(cut),
      bands_((height_ + kBandHeight - 1) / kBandHeight),
      samples_(width_, kBandHeight, background),
      row_(width) {}

int Canvas::SamplesAround(const std::array<ScreenPoint, 3>& corners) const {
  const auto& [a, b, c] = corners;
  const float area = DoubleArea(a, b, c);
  // Every x and y enters the area, so this catches a NaN in any of them before it is compared or
  // turned into an int.
  if (std::isnan(area)) return 0;
  const int left = CentresTo(std::min({a.x, b.x, c.x}), width_), right = CentresTo(std::max({a.x, b.x, c.x}), width_);
  const int top = CentresTo(std::min({a.y, b.y, c.y}), height_), bottom = CentresTo(std::max({a.y, b.y, c.y}), height_);
  return (right - left) * (bottom - top);
}

template <class F>
void Canvas::ForEachBand(const ScreenTriangle& triangle, F&& f) {
  const auto& [a, b, c] = triangle.corners;
  if (SamplesAround(triangle.corners) == 0) return;
  const int top = CentresTo(std::min({a.y, b.y, c.y}), height_), bottom = CentresTo(std::max({a.y, b.y, c.y}), height_);
  // Rows 14 up to but not including 33 reach into bands 0, 1 and 2.
  for (int i = top / kBandHeight; i * kBandHeight < bottom; ++i) f(bands_[i]);
}

void Canvas::Draw(const ScreenTriangle& triangle) {
  // Glass without a picture joins the glass with one, so that both are sorted by depth in a single
  // list.
  if (triangle.IsGlass()) return Draw(PicturedTriangle{triangle});
  ForEachBand(triangle, [&](Band& band) { band.triangles.push_back(triangle); });
}

void Canvas::Draw(const PicturedTriangle& triangle) {
  const bool is_glass = triangle.IsGlass();
  ForEachBand(triangle, [&](Band& band) { (is_glass ? band.glass : band.pictured).push_back(triangle); });
}

void Canvas::DrawInside(const ScreenTriangle& triangle) {
  ForEachBand(triangle, [&](Band& band) { band.insides.push_back(triangle); });
}

void Canvas::Draw(const ScreenLine& line) {
  ScreenLine seen = line;
  Clip(&ScreenPoint::x, static_cast<float>(width_), seen);
  Clip(&ScreenPoint::y, static_cast<float>(height_), seen);
  const auto is_inside = [&](const ScreenPoint& point) {
    return point.x >= 0 && point.x <= width_ && point.y >= 0 && point.y <= height_;
  };
  // Drops what Clip left outside, and NaN, for which each comparison is false.
  if (!is_inside(seen.from) || !is_inside(seen.to)) return;
  const auto [top, bottom] = std::minmax({static_cast<int>(seen.from.y), static_cast<int>(seen.to.y)});
  // The line reaches further down by its side. An end may lie exactly on the lower border, one row
  // past the last, hence the limit.
  const int last = std::min(bottom + line.side, height_ - 1) / kBandHeight;
  for (int i = top / kBandHeight; i <= last; ++i) bands_[i].lines.push_back(seen);
}

// May be called once for each row of pixels; there is no band for more.
const Rgba* Canvas::NextRow() {
  constexpr int kBandRows = kBandHeight / Samples::kSide;
  if (next_row_ % kBandRows == 0) DrawBand(next_row_ / kBandRows);
  samples_.Take(next_row_++ % kBandRows, row_.data());
  return row_.data();
}

void Canvas::DrawBand(int number) {
  // Moved out, so the memory of the shapes is freed once the band is drawn.
  Band band = std::move(bands_[number]);
  samples_.MoveTo(number * kBandHeight);
  for (const ScreenTriangle& triangle : band.triangles) samples_.Draw(triangle);
  for (const PicturedTriangle& triangle : band.pictured) samples_.Draw(triangle);
  for (const ScreenTriangle& triangle : band.insides) samples_.DrawInside(triangle);
  if (cut_ && !band.insides.empty()) samples_.Close(*cut_);
  for (const ScreenLine& line : band.lines) samples_.Draw(line);
  // The farthest first.
  std::ranges::stable_sort(band.glass, {}, [](const PicturedTriangle& triangle) {
    // The sum ranks like the mean depth, and smaller means farther. Glass comes last because what
    // lies behind it must already be there.
    return triangle.corners[0].depth + triangle.corners[1].depth + triangle.corners[2].depth;
  });
  for (const PicturedTriangle& triangle : band.glass) samples_.Draw(triangle);
}

}  // namespace kvn::kernel
