#include "kernel/markup/letter_look.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <string_view>

namespace kvn::kernel {
namespace {

constexpr int kCells = 8;                         // in both directions
using Ink = std::array<double, kCells * kCells>;  // from the lower left cell on

// How much ink letters have in their cells, from the top down; 9 fills a cell. In many fonts a 1 has no foot, and a J
// stands on the line.
struct KnownLetter {
  char letter;
  std::string_view ink;
};
constexpr KnownLetter kKnownLetters[] = {
    {'0', "00399300 02800820 05500550 06300360 06300360 05500550 02800820 00399300"},
    {'1', "02796000 01236000 00036000 00036000 00036000 00036000 00036000 03999930"},
    {'1', "00027300 00363300 00103300 00003300 00003300 00003300 00003300 00003300"},
    {'2', "02799500 01101830 00000630 00001910 00018300 00183000 01830000 03999930"},
    {'3', "02899500 01000820 00000720 00267500 00013820 00000650 02001730 04898500"},
    {'4', "00008600 00056600 00263600 00813600 05403600 09667860 00003600 00003600"},
    {'5', "03999900 03600000 03732000 03667700 00000730 00000650 02001820 04898400"},
    {'6', "00279800 01910000 04513000 06676810 06700550 05600360 02800740 00399500"},
    {'7', "06999950 00000820 00003700 00007400 00019000 00046000 00082000 00280000"},
    {'8', "00599500 03700730 03600630 00666600 02833820 06300360 05600650 00599500"},
    {'9', "00599300 04700820 06300650 05500760 01867660 00021540 00001910 00897200"},
    {'A', "00077000 00288200 00544500 00811800 03700730 07999970 19000091 46000064"},
    {'B', "09999500 09300730 09300630 09767700 09533630 09300360 09300660 09999710"},
    {'C', "00389950 04810040 08200000 09000000 09000000 08200000 04810040 00389950"},
    {'D', "39997500 36001660 36000191 36000073 36000073 36000191 36001660 39997500"},
    {'E', "06999930 06600000 06600000 06866620 06733310 06600000 06600000 06999960"},
    {'F', "03999930 03600000 03600000 03866600 03733300 03600000 03600000 03600000"},
    {'G', "00589850 06600040 19000000 36001331 36002683 19000063 06600073 00589851"},
    {'H', "09000090 09000090 09000090 09666690 09333390 09000090 09000090 09000090"},
    {'I', "00066000 00066000 00066000 00066000 00066000 00066000 00066000 00066000"},
    {'J', "00006000 00006000 00006000 00006000 00006000 00006000 00008000 00074000"},
    {'J', "00000600 00000600 00000600 00000600 00000600 00400600 00600600 00377300"},
    {'K', "39001830 39018300 39283000 39920000 39660000 39066000 39006600 39000660"},
    {'L', "03600000 03600000 03600000 03600000 03600000 03600000 03600000 03999930"},
    {'M', "69100196 67500576 63800836 63622636 63266236 63088036 63022036 63000036"},
    {'N', "09700090 09820090 09470090 09072090 09027090 09007490 09002890 09000790"},
    {'O', "01699610 08300380 37000073 66000066 66000066 37000073 08300380 01699610"},
    {'P', "06999500 06300740 06300660 06302830 06766400 06300000 06300000 06300000"},
    {'Q', "00577500 05400450 09000090 09000090 09000090 05400450 00588600 00001710"},
    {'R', "09998300 09003800 09001900 09336600 09669100 09003800 09000740 09000280"},
    {'S', "01699720 05500110 06400000 02975200 00035930 00000460 02100650 04899510"},
    {'T', "39999993 00066000 00066000 00066000 00066000 00066000 00066000 00066000"},
    {'U', "09000090 09000090 09000090 09000090 09000090 09100190 06400460 01799710"},
    {'V', "46000064 19000091 07400470 03700730 00811800 00555500 00288200 00077000"},
    {'W', "10066001 30088003 60266206 80433408 91611619 63800936 48600684 29400492"},
    {'X', "07400280 01910820 00375500 00078000 00198100 00744700 04700740 19100191"},
    {'Y', "18100181 03700730 00644600 00188100 00066000 00066000 00066000 00066000"},
    {'Z', "09999990 00000660 00004700 00038100 00192000 01830000 06500000 39999993"},
};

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

// Fonts differ in where exactly their strokes run, and in how thick they are.
Ink Blurred(const Ink& sharp) {
  Ink ink{};
  for (int row = 0; row < kCells; ++row)
    for (int column = 0; column < kCells; ++column)
      for (int y = std::max(row - 1, 0); y <= std::min(row + 1, kCells - 1); ++y)
        for (int x = std::max(column - 1, 0); x <= std::min(column + 1, kCells - 1); ++x)
          ink[row * kCells + column] += sharp[y * kCells + x] / (1 << (std::abs(y - row) + std::abs(x - column)));
  const double length = std::sqrt(std::inner_product(ink.begin(), ink.end(), ink.begin(), 0.));
  if (length > 0)
    for (double& cell : ink) cell /= length;
  return ink;
}

Ink InkOf(std::string_view drawn) {
  Ink ink;
  for (int row = 0; row < kCells; ++row)
    for (int column = 0; column < kCells; ++column)
      ink[row * kCells + column] = drawn[(kCells - 1 - row) * (kCells + 1) + column] - '0';
  return Blurred(ink);
}

Ink InkOf(std::span<const Triangle2> triangles, std::span<const std::vector<Vec2>> lines) {
  constexpr int kFineness = 3, kSamples = kFineness * kCells;
  Ink ink{};
  for (int row = 0; row < kSamples; ++row)
    for (int column = 0; column < kSamples; ++column)
      if (HasInk(triangles, lines, {(column + 0.5) / kSamples - 0.5, (row + 0.5) / kSamples}))
        ++ink[row / kFineness * kCells + column / kFineness];
  return Blurred(ink);
}

}  // namespace

std::string LikelyLetters(std::span<const Triangle2> triangles, std::span<const std::vector<Vec2>> lines) {
  constexpr double kLeast = 0.8, kTolerance = 0.04;  // 1 is the same
  static const std::vector<Ink> known = [] {
    std::vector<Ink> inks;
    for (const KnownLetter& letter : kKnownLetters) inks.push_back(InkOf(letter.ink));
    return inks;
  }();
  const Ink own = InkOf(triangles, lines);
  std::vector<double> likeness;
  for (const Ink& ink : known) likeness.push_back(std::inner_product(ink.begin(), ink.end(), own.begin(), 0.));
  const double least = std::max(*std::ranges::max_element(likeness) - kTolerance, kLeast);
  std::string letters;
  for (size_t i = 0; i < known.size(); ++i)
    if (likeness[i] > least) letters += kKnownLetters[i].letter;
  return letters;
}

}  // namespace kvn::kernel
