// Triangles and lines on a grid of samples with depths; some samples make one pixel of a picture.
//
// A picture of a model is mostly background: memory is touched, and pixels are mixed, only where something is drawn.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <new>
#include <vector>

#include "kernel/graphics/picture.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel {

class Canvas {
 public:
  // In samples from the upper left corner. Depth grows towards the eye and is linear on the screen.
  struct Point {
    float x, y, depth;
    float light;  // 0 to 1 darkens a colour, up to 2 turns it to white
  };

  Canvas(int width, int height, Color background)
      : width_(width),
        height_(height),
        background_(ToBytes(background)),
        samples_(static_cast<Sample*>(std::calloc(size_t(width) * height, sizeof(Sample)))),
        spans_(height, Span{width, 0}) {
    if (!samples_) throw std::bad_alloc();
  }

  int width() const { return width_; }
  int height() const { return height_; }

  // False for triangles that lie between the centres of samples, as most of a large model do.
  static bool CanCover(const std::array<Point, 3>& corners) {
    const auto [a, b, c] = corners;
    const auto reaches_centre = [](float from, float to) { return std::floor(to + 0.5f) != std::floor(from + 0.5f); };
    return reaches_centre(std::min({a.x, b.x, c.x}) - 1e-3f, std::max({a.x, b.x, c.x}) + 1e-3f) &&
           reaches_centre(std::min({a.y, b.y, c.y}) - 1e-3f, std::max({a.y, b.y, c.y}) + 1e-3f);
  }

  // With an alpha below 1 what is behind shows through, and the triangle hides nothing that is drawn later.
  void Draw(const std::array<Point, 3>& corners, Color color, float alpha = 1) {
    for (float* channel : {&color.red, &color.green, &color.blue}) *channel = std::clamp(*channel, 0.0f, 1.0f);
    const auto [a, b, c] = corners;
    const float area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    if (!(std::abs(area) > 1e-12f)) return;
    const int left = std::max(0, Floor(std::min({a.x, b.x, c.x}))),
              right = std::min(width_ - 1, Floor(std::max({a.x, b.x, c.x})));
    const int top = std::max(0, Floor(std::min({a.y, b.y, c.y}))),
              bottom = std::min(height_ - 1, Floor(std::max({a.y, b.y, c.y})));
    // Weights of b and c, which change evenly from sample to sample.
    const float inverse = 1 / area;
    const float b_x = (c.y - a.y) * inverse, b_y = -(c.x - a.x) * inverse;
    const float c_x = -(b.y - a.y) * inverse, c_y = (b.x - a.x) * inverse;
    const float depth_x = b_x * (b.depth - a.depth) + c_x * (c.depth - a.depth);
    const float light_x = b_x * (b.light - a.light) + c_x * (c.light - a.light);
    const Side sides[] = {Side(b_x), Side(c_x), Side(-b_x - c_x)};
    const bool is_flat = std::abs(b.light - a.light) + std::abs(c.light - a.light) < 1.0f / 512;
    const Bytes flat = Lit(color, a.light);

    for (int y = top; y <= bottom; ++y) {
      const float dx = left + 0.5f - a.x, dy = y + 0.5f - a.y;
      const float of_b = dx * b_x + dy * b_y, of_c = dx * c_x + dy * c_y;
      float first = 0, last = static_cast<float>(right - left);
      sides[0].Clip(of_b, first, last);
      sides[1].Clip(of_c, first, last);
      sides[2].Clip(1 - of_b - of_c, first, last);
      if (!(first <= last)) continue;
      const int begin = static_cast<int>(first) + (first > static_cast<float>(static_cast<int>(first))),
                end = static_cast<int>(last) + 1;
      if (begin >= end) continue;
      spans_[y].Add(left + begin, left + end);
      const float depth = a.depth + of_b * (b.depth - a.depth) + of_c * (c.depth - a.depth);
      const float light = a.light + of_b * (b.light - a.light) + of_c * (c.light - a.light);
      Sample* const row = &samples_[size_t(y) * width_ + left];
      for (int x = begin; x < end; ++x) {
        const float at = depth + x * depth_x;
        if (!IsVisible(row[x], at)) continue;
        const Bytes lit = is_flat ? flat : Lit(color, light + x * light_x);
        if (alpha < 1) Paint(row[x], Mixed(ColorOf(row[x]), lit, alpha));
        else row[x] = {at, lit};
      }
    }
  }

  void Draw(Point from, Point to, Color color, int thickness) {
    const float length = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
    if (!(length < 1e5f)) return;
    const Bytes bytes = ToBytes(color);
    const int steps = std::max(1, static_cast<int>(std::ceil(length)));
    for (int i = 0; i <= steps; ++i) {
      const float t = static_cast<float>(i) / steps;
      const int x = Floor(from.x + t * (to.x - from.x)), y = Floor(from.y + t * (to.y - from.y));
      const float depth = from.depth + t * (to.depth - from.depth);
      const int begin = std::max(0, x), end = std::min(width_, x + thickness);
      if (begin >= end) continue;
      for (int v = std::max(0, y); v < std::min(height_, y + thickness); ++v) {
        spans_[v].Add(begin, end);
        for (int u = begin; u < end; ++u)
          if (Sample& sample = samples_[size_t(v) * width_ + u]; IsVisible(sample, depth)) Paint(sample, bytes);
      }
    }
  }

  // Squares of samples become pixels.
  template <int kSide>
  Pixels ToPixels() const {
    Pixels pixels{uint32_t(width_ / kSide), uint32_t(height_ / kSide), {}};
    pixels.rgba.resize(size_t{4} * pixels.width * pixels.height);
    auto* pixel = reinterpret_cast<Bytes*>(pixels.rgba.data());
    for (uint32_t y = 0; y < pixels.height; ++y, pixel += pixels.width) {
      Span span{width_, 0};
      for (int i = 0; i < kSide; ++i) span.Add(spans_[y * kSide + i].begin, spans_[y * kSide + i].end);
      std::fill_n(pixel, pixels.width, background_);
      const int end = std::min<int>(pixels.width, (span.end + kSide - 1) / kSide);
      for (int x = span.begin / kSide; x < end; ++x) {
        int red = 0, green = 0, blue = 0;
        for (int i = 0; i < kSide; ++i)
          for (int j = 0; j < kSide; ++j) {
            const Bytes color = ColorOf(samples_[size_t(y * kSide + i) * width_ + x * kSide + j]);
            red += color.red, green += color.green, blue += color.blue;
          }
        constexpr int kCount = kSide * kSide;
        pixel[x] = {uint8_t((red + kCount / 2) / kCount), uint8_t((green + kCount / 2) / kCount),
                    uint8_t((blue + kCount / 2) / kCount), 255};
      }
    }
    return pixels;
  }

 private:
  struct Bytes {
    uint8_t red, green, blue, is_drawn;
  };
  // All zero: nothing is drawn there.
  struct Sample {
    float depth;
    Bytes color;
  };
  struct Span {
    int begin, end;
    void Add(int from, int to) { begin = std::min(begin, from), end = std::max(end, to); }
  };
  struct Free {
    void operator()(Sample* samples) const { std::free(samples); }
  };

  static constexpr float kFarthest = -1e30f;

  static int Floor(float value) { return static_cast<int>(std::floor(std::clamp(value, -1e6f, 1e6f))); }
  // A side of a triangle, where the weight of the corner opposite is zero.
  struct Side {
    explicit Side(float weight_per_sample) : growth(weight_per_sample), inverse(1 / weight_per_sample) {}

    // Narrows a row to what is inside. Neighbours may overlap by a hair, but leave no gap.
    void Clip(float weight, float& first, float& last) const {
      constexpr float kHair = 1e-3f;
      if (growth > 0) first = std::max(first, -weight * inverse - kHair);
      else if (growth < 0) last = std::min(last, -weight * inverse + kHair);
      else if (weight < 0) last = -1;
    }
    const float growth, inverse;
  };

  static bool IsVisible(const Sample& sample, float depth) { return !sample.color.is_drawn || depth > sample.depth; }
  // Without hiding anything that is drawn later.
  static void Paint(Sample& sample, Bytes color) {
    if (!sample.color.is_drawn) sample.depth = kFarthest;
    sample.color = color;
  }
  Bytes ColorOf(const Sample& sample) const { return sample.color.is_drawn ? sample.color : background_; }

  static uint8_t ToByte(float value) { return static_cast<uint8_t>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); }
  static Bytes ToBytes(Color color) { return {ToByte(color.red), ToByte(color.green), ToByte(color.blue), 255}; }
  static Bytes Mixed(Bytes a, Bytes b, float t) {
    const auto mix = [t](uint8_t from, uint8_t to) { return static_cast<uint8_t>(from + t * (to - from) + 0.5f); };
    return {mix(a.red, b.red), mix(a.green, b.green), mix(a.blue, b.blue), 255};
  }
  static Bytes Lit(Color color, float light) {
    const float dark = 255 * std::clamp(light, 0.0f, 1.0f), white = 255 * std::clamp(light - 1, 0.0f, 1.0f);
    const auto channel = [=](float value) { return static_cast<uint8_t>(value * dark + (1 - value) * white + 0.5f); };
    return {channel(color.red), channel(color.green), channel(color.blue), 255};
  }

  const int width_, height_;
  const Bytes background_;
  const std::unique_ptr<Sample[], Free> samples_;
  std::vector<Span> spans_;  // of each row, what was drawn to
};

}  // namespace kvn::kernel
