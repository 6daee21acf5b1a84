#include "kernel/markup/letter_look.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <string_view>

#include "kernel/fonts/text_shape.h"

namespace kvn::kernel {
namespace {

double Side(Vec2 a, Vec2 b, Vec2 p) { return (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x); }

bool IsWithin(const Triangle2& triangle, Vec2 p) {
  const auto& [a, b, c] = triangle;
  const double ab = Side(a, b, p), bc = Side(b, c, p), ca = Side(c, a, p);
  return (ab >= 0 && bc >= 0 && ca >= 0) || (ab <= 0 && bc <= 0 && ca <= 0);
}

double SquareDistance(Vec2 a, Vec2 b, Vec2 p) {
  const Vec2 way = b - a, from = p - a;
  const double square = way.x * way.x + way.y * way.y;
  const double along = square > 0 ? (from.x * way.x + from.y * way.y) / square : 0;
  const Vec2 off = from - way * std::clamp(along, 0., 1.);
  return off.x * off.x + off.y * off.y;
}

bool HasInk(std::span<const Triangle2> triangles, std::span<const std::vector<Vec2>> lines, Vec2 p) {
  constexpr double kPen = 0.04;  // half of its width
  bool is_inside = false;
  for (const std::vector<Vec2>& line : lines)
    for (size_t i = 0; i + 1 < line.size(); ++i) {
      const Vec2 a = line[i], b = line[i + 1];
      if (SquareDistance(a, b, p) < kPen * kPen) return true;
      const bool is_closed = line.front() == line.back();
      if (is_closed && (a.y > p.y) != (b.y > p.y) && p.x < a.x + (p.y - a.y) / (b.y - a.y) * (b.x - a.x))
        is_inside = !is_inside;
    }
  return is_inside || std::ranges::any_of(triangles, [&](const Triangle2& triangle) { return IsWithin(triangle, p); });
}

// Where a letter has its ink.
class Look {
 public:
  Look(std::span<const Triangle2> triangles, std::span<const std::vector<Vec2>> lines) {
    constexpr int kFineness = 3, kSamples = kFineness * kCells;
    std::array<double, kCells * kCells> sharp{};
    for (int row = 0; row < kSamples; ++row)
      for (int column = 0; column < kSamples; ++column)
        if (HasInk(triangles, lines, {(column + 0.5) / kSamples - 0.5, (row + 0.5) / kSamples}))
          ++sharp[row / kFineness * kCells + column / kFineness];
    // Fonts differ in where exactly their strokes run.
    double square = 0;
    for (int row = 0; row < kCells; ++row)
      for (int column = 0; column < kCells; ++column) {
        double& ink = ink_[row * kCells + column];
        for (int y = std::max(row - 1, 0); y <= std::min(row + 1, kCells - 1); ++y)
          for (int x = std::max(column - 1, 0); x <= std::min(column + 1, kCells - 1); ++x)
            ink += sharp[y * kCells + x] / (1 << (std::abs(y - row) + std::abs(x - column)));
        square += ink * ink;
      }
    if (square > 0)
      for (double& ink : ink_) ink /= std::sqrt(square);
  }

  double Likeness(const Look& other) const {  // 1 for the same
    return std::inner_product(ink_.begin(), ink_.end(), other.ink_.begin(), 0.);
  }

 private:
  static constexpr int kCells = 8;  // in both directions

  std::array<double, kCells * kCells> ink_{};
};

struct KnownLetter {
  char letter;
  Look look;
};

Look LookOf(char letter) {
  fonts::TextShape shape = fonts::ShapeOf({&letter, 1}, {"DejaVu Sans", 0, 0, 0});
  Vec2 low{1e300, 1e300}, high{-1e300, -1e300};
  for (const Triangle2& triangle : shape.triangles)
    for (const Vec2& corner : triangle) {
      low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
      high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
    }
  const Vec2 foot{(low.x + high.x) / 2, low.y};
  for (Triangle2& triangle : shape.triangles)
    for (Vec2& corner : triangle) corner = (corner - foot) * (1 / (high.y - low.y));
  return {shape.triangles, {}};
}

const std::vector<KnownLetter>& KnownLetters() {
  static const std::vector<KnownLetter> letters = [] {
    std::vector<KnownLetter> known;
    for (const char letter : std::string_view("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"))
      known.push_back({letter, LookOf(letter)});
    // In many fonts a 1 has no foot, and a J stands on the line.
    const std::vector<Vec2> one{{0.12, 0}, {0.12, 1}, {-0.16, 0.76}};
    const std::vector<Vec2> j{{0.2, 1}, {0.2, 0.2}, {0.12, 0.06}, {-0.1, 0.06}, {-0.2, 0.18}, {-0.2, 0.3}};
    known.push_back({'1', Look({}, {&one, 1})});
    known.push_back({'J', Look({}, {&j, 1})});
    return known;
  }();
  return letters;
}

}  // namespace

std::string LikelyLetters(std::span<const Triangle2> triangles, std::span<const std::vector<Vec2>> lines) {
  constexpr double kLeast = 0.8, kTolerance = 0.04;
  const Look look(triangles, lines);
  double best = kLeast;
  for (const auto& [letter, known] : KnownLetters()) best = std::max(best, look.Likeness(known));
  std::string letters;
  for (const auto& [letter, known] : KnownLetters())
    if (look.Likeness(known) > std::max(best - kTolerance, kLeast)) letters += letter;
  return letters;
}

}  // namespace kvn::kernel
