// Smooth drawing on a grid of pixels: outlines are filled, lines become outlines, pictures are laid down.
// Places are in pixels from the upper left corner.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/pictures/picture.h"

namespace kvn::kernel {

// Where the axes and the origin go.
struct Affine {
  Vec2 x{1, 0}, y{0, 1}, origin;

  Vec2 Vector(Vec2 v) const { return x * v.x + y * v.y; }
  Vec2 operator()(Vec2 p) const { return Vector(p) + origin; }
  Affine Then(const Affine& next) const { return {next.Vector(x), next.Vector(y), next(origin)}; }
  double Area() const { return x.x * y.y - x.y * y.x; }
};

struct Line {
  std::vector<Vec2> points;
  bool is_closed = false;
};
using Outline = std::vector<Line>;

enum class FillRule { NonZero, EvenOdd };

struct Stroke {
  enum Cap { kFlat, kSquare, kRound };
  enum Join { kMiter, kBevel, kRoundJoin };

  double width = 1;
  Cap cap = kFlat;
  Join join = kMiter;
  double miter_limit = 10;
  std::vector<double> dashes{};  // lengths of lines and gaps in turn
};

// Adds a part of an area that is made of several. They wind the same way, so that they add up where they meet.
void AddPiece(Outline& outline, std::vector<Vec2> corners);

// The outline of the lines as drawn, to be filled by the rule of non-zero windings.
Outline OutlineOf(const Outline& lines, const Stroke& stroke);

struct PixelBox {
  int left = 0, top = 0, right = 0, bottom = 0;
  PixelBox And(const PixelBox& other) const;
  int Width() const { return right > left ? right - left : 0; }
  int Height() const { return bottom > top ? bottom - top : 0; }
  uint64_t Area() const { return static_cast<uint64_t>(Width()) * static_cast<uint64_t>(Height()); }
};

// The part of a canvas that may be drawn on. Copies are cheap.
class Clip {
 public:
  explicit Clip(const PixelBox& box) : box_(box) {}

  const PixelBox& box() const { return box_; }
  float At(int x, int y) const;

  void Intersect(const PixelBox& box) { box_ = box_.And(box); }
  void Intersect(const Outline& outline, FillRule rule);
  void Exclude(const Outline& outline, FillRule rule);

 private:
  struct Mask {
    PixelBox box;
    std::vector<float> shares;
  };
  void Multiply(const Outline& outline, FillRule rule, bool outside);

  PixelBox box_;
  std::shared_ptr<const Mask> mask_;
};

using Rgb = std::array<uint8_t, 3>;

// One colour, or a picture that repeats itself from the origin on.
struct Ink {
  Rgb color{};
  std::shared_ptr<const Pixels> tile{};
  double tile_scale = 1;
};

enum class Mix { Over, And, Or };  // the last two bit by bit, as masks are used

class Painter {
 public:
  // Begins transparent.
  Painter(int width, int height);

  void Fill(const Outline& outline, FillRule rule, const Ink& ink, const Clip& clip);
  // The placement takes the unit square, its first row at y = 0, to where the picture stands.
  void Draw(const Pixels& picture, const Affine& placement, const Clip& clip, float alpha = 1, Mix mix = Mix::Over);

  // Pixels looked at so far. A small file can ask for days of painting: who plays one should look.
  uint64_t Work() const { return work_; }
  Pixels Take() { return std::move(pixels_); }

 private:
  Pixels pixels_;
  std::vector<float> buffer_;  // for the outlines that are filled
  uint64_t work_ = 0;
};

}  // namespace kvn::kernel
