#include "kernel/render/samples.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "kernel/render/face_picture.h"

namespace kvn::kernel {
namespace {

// Four neighbours in a row, which are worked on at once.
constexpr int kLanes = 4;
using Floats [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;
using Colors [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = Rgba;
using Ints [[gnu::vector_size(16)]] = int;
using Longs [[gnu::vector_size(16)]] = int64_t;

bool IsNone(Ints mask) {
  const auto halves = reinterpret_cast<Longs>(mask);
  return (halves[0] | halves[1]) == 0;
}

constexpr float kFarthest = std::numeric_limits<float>::lowest();

// A value that changes evenly over a triangle.
struct Gradient {
  float at_origin, x, y;

  Floats At(Floats column, float row) const { return at_origin + y * row + x * column; }
};

// Finds those of a triangle from the values at its corners.
class Gradients {
 public:
  explicit Gradients(const std::array<ScreenPoint, 3>& corners)
      : a_(corners[0]),
        ab_x_(corners[1].x - a_.x),
        ab_y_(corners[1].y - a_.y),
        ac_x_(corners[2].x - a_.x),
        ac_y_(corners[2].y - a_.y) {
    const float area = ab_x_ * ac_y_ - ab_y_ * ac_x_;
    inverse_ = area != 0 ? 1 / area : 0;
  }
  Gradient Of(float a, float b, float c) const {
    const float x = ((b - a) * ac_y_ - (c - a) * ab_y_) * inverse_, y = ((c - a) * ab_x_ - (b - a) * ac_x_) * inverse_;
    return {a - a_.x * x - a_.y * y, x, y};
  }

 private:
  const ScreenPoint a_;
  const float ab_x_, ab_y_, ac_x_, ac_y_;
  float inverse_;
};

// --- what colours a triangle has

struct FlatShade {
  static constexpr bool kHides = true;
  explicit FlatShade(const ScreenTriangle& triangle) : color(Colors{} + triangle.colors[0]) {}
  Colors At(Floats, float, Colors) const { return color; }
  const Colors color;
};

// Its alpha marks what Close has to find.
struct InsideShade : FlatShade {
  static constexpr Rgba kMark = 254;
  explicit InsideShade(const ScreenTriangle& triangle) : FlatShade(triangle) {}
  Colors At(Floats, float, Colors) const { return (color & 0xffffff) | kMark << 24; }
};

struct SmoothShade {
  static constexpr bool kHides = true;
  explicit SmoothShade(const ScreenTriangle& triangle) {
    const Gradients gradients(triangle.corners);
    for (int i = 0; i < 3; ++i) {
      const auto channel = [&](int corner) {
        return static_cast<float>(triangle.colors[corner] >> 8 * i & 255) + 0.5f;
      };
      channels[i] = gradients.Of(channel(0), channel(1), channel(2));
      // Nobody sees how colours change within a sample, and rounding would lead out of their range.
      if (std::abs(channels[i].x) + std::abs(channels[i].y) > 255) channels[i] = {channel(0), 0, 0};
    }
  }
  Colors At(Floats column, float row, Colors) const {
    const auto channel = [&](int i) {
      return reinterpret_cast<Colors>(__builtin_convertvector(channels[i].At(column, row), Ints)) << 8 * i;
    };
    return channel(0) | channel(1) | channel(2) | 0xff000000;
  }
  Gradient channels[3];
};

struct GlassShade : SmoothShade {
  static constexpr bool kHides = false;
  explicit GlassShade(const ScreenTriangle& triangle) : SmoothShade(triangle), alpha(triangle.colors[0] >> 24) {}
  Colors At(Floats column, float row, Colors behind) const {
    return Mixed(behind, SmoothShade::At(column, row, behind), alpha);
  }
  const Rgba alpha;
};

template <bool kIsGlass>
struct PictureShade : SmoothShade {
  static constexpr bool kHides = !kIsGlass;
  explicit PictureShade(const PicturedTriangle& triangle)
      : SmoothShade(triangle), picture(*triangle.picture), alpha(triangle.colors[0] >> 24) {
    const Gradients gradients(triangle.corners);
    const auto& [a, b, c] = triangle.spots;
    s = gradients.Of(a.s, b.s, c.s), t = gradients.Of(a.t, b.t, c.t);
    weight = gradients.Of(a.weight, b.weight, c.weight);
  }
  Colors At(Floats column, float row, Colors behind) const {
    const Colors light = SmoothShade::At(column, row, behind);
    const Floats weights = weight.At(column, row), at_s = s.At(column, row) / weights,
                 at_t = t.At(column, row) / weights;
    const auto growth = [&](const Gradient& of, float at) {
      return std::max(std::abs(of.x - at * weight.x), std::abs(of.y - at * weight.y)) / std::abs(weights[0]);
    };
    const int level = picture.LevelFor(growth(s, at_s[0]), growth(t, at_t[0]));
    Colors own;
    for (int i = 0; i < kLanes; ++i) own[i] = picture.At(at_s[i], at_t[i], level);
    // The light of each channel from 1 to 256.
    const auto channel = [&](int shift) { return (own >> shift & 255) * ((light >> shift & 255) + 1) >> 8 << shift; };
    const Colors lit = channel(0) | channel(8) | channel(16);
    if constexpr (!kIsGlass) return lit | 0xff000000;
    return Mixed(behind, lit | 0xff000000, (own >> 24) * (alpha + 1) >> 8);
  }
  const FacePicture& picture;
  const Rgba alpha;
  Gradient s, t, weight;
};

}  // namespace

bool PicturedTriangle::IsGlass() const { return ScreenTriangle::IsGlass() || (picture && picture->IsGlass()); }

Samples::Samples(int width, int height, Rgba background)
    : width_(width),
      height_(height),
      background_(background),
      stride_((width + kLanes - 1) / kLanes * kLanes),
      depths_(size_t(stride_) * height, kFarthest),
      colors_(size_t(stride_) * height, background),
      drawn_(height / kSide, Span{width, 0}) {}

void Samples::Draw(const ScreenTriangle& triangle) {
  const auto& colors = triangle.colors;
  if (triangle.IsGlass()) Fill(triangle, GlassShade(triangle));
  else if (colors[0] == colors[1] && colors[0] == colors[2]) Fill(triangle, FlatShade(triangle));
  else Fill(triangle, SmoothShade(triangle));
}

void Samples::Draw(const PicturedTriangle& triangle) {
  if (!triangle.picture) Draw(static_cast<const ScreenTriangle&>(triangle));
  else if (triangle.IsGlass()) Fill(triangle, PictureShade<true>(triangle));
  else Fill(triangle, PictureShade<false>(triangle));
}

void Samples::DrawInside(const ScreenTriangle& triangle) { Fill(triangle, InsideShade(triangle)); }

void Samples::Close(const ScreenPlane& cut) {
  for (int y = 0; y < height_; ++y) {
    const float start = cut.at_origin + cut.y * (static_cast<float>(top_ + y) + 0.5f);
    for (int x = drawn_[y / kSide].begin; x < drawn_[y / kSide].end; ++x) {
      const size_t sample = size_t(y) * stride_ + x;
      if (colors_[sample] >> 24 != InsideShade::kMark) continue;
      colors_[sample] |= 0xff000000;
      depths_[sample] = start + cut.x * (static_cast<float>(x) + 0.5f);
    }
  }
}

template <class Shade>
void Samples::Fill(const ScreenTriangle& triangle, const Shade& shade) {
  const auto& corners = triangle.corners;
  Gradient depth = Gradients(corners).Of(corners[0].depth, corners[1].depth, corners[2].depth);
  // Insides and glass cover what they touch: they are a pixel's difference nearer.
  if constexpr (!Shade::kHides || std::is_same_v<Shade, InsideShade>)
    depth.at_origin += kSide * (std::abs(depth.x) + std::abs(depth.y)) + std::abs(corners[0].depth) * 1e-6f;

  // From top to bottom. Triangles that share a side compute the same on it.
  const ScreenPoint *a = &corners[0], *b = &corners[1], *c = &corners[2];
  if (b->y < a->y) std::swap(a, b);
  if (c->y < b->y) std::swap(b, c);
  if (b->y < a->y) std::swap(a, b);
  const auto growth = [](const ScreenPoint& from, const ScreenPoint& to) { return (to.x - from.x) / (to.y - from.y); };
  const float ab = growth(*a, *b), bc = growth(*b, *c), ac = growth(*a, *c);

  const int bottom = CentresTo(c->y - top_, height_);
  for (int y = CentresTo(a->y - top_, height_); y < bottom; ++y) {
    const float row = static_cast<float>(top_ + y) + 0.5f;
    const float one = a->x + (row - a->y) * ac;
    const float other = row <= b->y ? a->x + (row - a->y) * ab : b->x + (row - b->y) * bc;
    const int begin = CentresTo(std::min(one, other), width_), end = CentresTo(std::max(one, other), width_);
    if (begin >= end) continue;
    Span& drawn = drawn_[y / kSide];
    drawn = {std::min(drawn.begin, begin), std::max(drawn.end, end)};
    for (int x = begin / kLanes * kLanes; x < end; x += kLanes) {  // in step, as what was just written is read fast
      const Floats column = static_cast<float>(x) + Floats{0.5f, 1.5f, 2.5f, 3.5f};
      Floats& depths = reinterpret_cast<Floats&>(depths_[size_t(y) * stride_ + x]);
      Colors& colors = reinterpret_cast<Colors&>(colors_[size_t(y) * stride_ + x]);
      const Floats at = depth.At(column, row);
      const Ints is_seen = (at > depths) & (column > static_cast<float>(begin)) & (column < static_cast<float>(end));
      if (IsNone(is_seen)) continue;
      if constexpr (Shade::kHides) depths = is_seen ? at : depths;
      colors = is_seen ? shade.At(column, row, colors) : colors;
    }
  }
}

void Samples::Draw(const ScreenLine& line) {
  const auto& [from, to, color, side] = line;
  const float width = to.x - from.x, height = to.y - from.y, depth = to.depth - from.depth;
  const int steps = std::max(1, static_cast<int>(std::ceil(std::max(std::abs(width), std::abs(height)))));
  // Those in these rows.
  int first = 0, last = steps;
  if (const float growth = height / static_cast<float>(steps); growth != 0) {
    const float upper = (static_cast<float>(top_ - side) - from.y) / growth,
                lower = (static_cast<float>(top_ + height_) - from.y) / growth;
    first = static_cast<int>(std::clamp(std::min(upper, lower), 0.0f, static_cast<float>(steps)));
    last = static_cast<int>(std::clamp(std::max(upper, lower) + 1, 0.0f, static_cast<float>(steps)));
  }
  for (int i = first; i <= last; ++i) {
    const float t = static_cast<float>(i) / static_cast<float>(steps), at = from.depth + t * depth;
    const int x = static_cast<int>(std::floor(from.x + t * width)),
              y = static_cast<int>(std::floor(from.y + t * height)) - top_;
    const int begin = std::max(0, x), end = std::min(width_, x + side);
    if (begin >= end) continue;
    for (int row = std::max(0, y); row < std::min(height_, y + side); ++row) {
      Span& drawn = drawn_[row / kSide];
      drawn = {std::min(drawn.begin, begin), std::max(drawn.end, end)};
      for (size_t sample = size_t(row) * stride_ + begin, past = sample + end - begin; sample < past; ++sample)
        if (at > depths_[sample]) depths_[sample] = at, colors_[sample] = color;
    }
  }
}

void Samples::Take(int row, Rgba* pixels) {
  static_assert(kSide == 2);
  std::fill_n(pixels, width_ / kSide, background_);
  const auto [begin, end] = std::exchange(drawn_[row], Span{width_, 0});
  if (begin >= end) return;
  Rgba *const upper = &colors_[size_t(row) * kSide * stride_], *const lower = upper + stride_;
  for (int x = begin / kSide; x < (end + 1) / kSide; ++x) {
    const Rgba a = upper[2 * x], b = upper[2 * x + 1], c = lower[2 * x], d = lower[2 * x + 1];
    const auto sum = [&](int shift) {
      return (a >> shift & kHalf) + (b >> shift & kHalf) + (c >> shift & kHalf) + (d >> shift & kHalf) + 0x00020002;
    };
    pixels[x] = (sum(0) >> 2 & kHalf) | (sum(8) >> 2 & kHalf) << 8;
  }
  for (int i = 0; i < kSide; ++i) {
    const size_t start = size_t(row * kSide + i) * stride_ + begin;
    std::fill_n(&depths_[start], end - begin, kFarthest);
    std::fill_n(&colors_[start], end - begin, background_);
  }
}

}  // namespace kvn::kernel
