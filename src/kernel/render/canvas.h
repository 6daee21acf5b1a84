// Triangles and lines on a grid of pixels with depths.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

#include "kernel/graphics/style.h"

namespace kvn::kernel {

class Canvas {
 public:
  // In pixels from the upper left corner. Depth grows towards the eye and is linear on the screen.
  struct Point {
    float x, y, depth;
    float light;  // 0 to 1 darkens a colour, up to 2 turns it to white
  };

  Canvas(int width, int height, Color background)
      : width_(width), height_(height), depths_(size_t(width) * height, -1e30f), colors_(depths_.size(), background) {}

  int width() const { return width_; }
  int height() const { return height_; }
  const Color& ColorAt(int x, int y) const { return colors_[size_t(y) * width_ + x]; }

  // With an alpha below 1 what is behind shows through, and the triangle hides nothing that is drawn later.
  void Draw(const std::array<Point, 3>& corners, Color color, float alpha = 1) {
    const auto [a, b, c] = corners;
    const float area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    if (!(std::abs(area) > 1e-12f)) return;
    const int left = std::max(0, Floor(std::min({a.x, b.x, c.x}))),
              right = std::min(width_ - 1, Floor(std::max({a.x, b.x, c.x})));
    const int top = std::max(0, Floor(std::min({a.y, b.y, c.y}))),
              bottom = std::min(height_ - 1, Floor(std::max({a.y, b.y, c.y})));
    // Weights of b and c, which change evenly from pixel to pixel.
    const float inverse = 1 / area;
    const float b_x = (c.y - a.y) * inverse, b_y = -(c.x - a.x) * inverse;
    const float c_x = -(b.y - a.y) * inverse, c_y = (b.x - a.x) * inverse;
    for (int y = top; y <= bottom; ++y) {
      const float dx = left + 0.5f - a.x, dy = y + 0.5f - a.y;
      float of_b = dx * b_x + dy * b_y, of_c = dx * c_x + dy * c_y;
      size_t pixel = size_t(y) * width_ + left;
      for (int x = left; x <= right; ++x, ++pixel, of_b += b_x, of_c += c_x) {
        const float of_a = 1 - of_b - of_c;
        if (of_a < 0 || of_b < 0 || of_c < 0) continue;
        const float depth = of_a * a.depth + of_b * b.depth + of_c * c.depth;
        if (depth <= depths_[pixel]) continue;
        const Color lit = Lit(color, of_a * a.light + of_b * b.light + of_c * c.light);
        if (alpha < 1) colors_[pixel] = Mixed(colors_[pixel], lit, alpha);
        else colors_[pixel] = lit, depths_[pixel] = depth;
      }
    }
  }

  void Draw(Point from, Point to, Color color, int thickness) {
    const float length = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
    if (!(length < 1e5f)) return;
    const int steps = std::max(1, static_cast<int>(std::ceil(length)));
    for (int i = 0; i <= steps; ++i) {
      const float t = static_cast<float>(i) / steps;
      const int x = Floor(from.x + t * (to.x - from.x)), y = Floor(from.y + t * (to.y - from.y));
      const float depth = from.depth + t * (to.depth - from.depth);
      for (int v = std::max(0, y); v < std::min(height_, y + thickness); ++v)
        for (int u = std::max(0, x); u < std::min(width_, x + thickness); ++u)
          if (const size_t pixel = size_t(v) * width_ + u; depth > depths_[pixel]) colors_[pixel] = color;
    }
  }

 private:
  static int Floor(float value) { return static_cast<int>(std::floor(std::clamp(value, -1e6f, 1e6f))); }
  static Color Mixed(Color a, Color b, float t) {
    return {a.red + t * (b.red - a.red), a.green + t * (b.green - a.green), a.blue + t * (b.blue - a.blue)};
  }
  static Color Lit(Color color, float light) {
    return light <= 1 ? Mixed({0, 0, 0}, color, light) : Mixed(color, {1, 1, 1}, light - 1);
  }

  int width_, height_;
  std::vector<float> depths_;
  std::vector<Color> colors_;
};

}  // namespace kvn::kernel
