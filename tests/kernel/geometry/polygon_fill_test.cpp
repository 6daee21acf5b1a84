#include "kernel/geometry/polygon_fill.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace kvn::kernel {
namespace {

using Line = std::vector<Vec2>;

double Cross(Vec2 a, Vec2 b, Vec2 c) { return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x); }

double AreaOf(const std::vector<Triangle2>& triangles) {
  double area = 0;
  for (const auto& [a, b, c] : triangles) area += Cross(a, b, c) / 2;
  return area;
}

bool IsInside(const std::vector<Line>& lines, Vec2 point) {
  int winding = 0;
  for (const Line& line : lines)
    for (size_t i = 0; i < line.size(); ++i) {
      const Vec2 a = line[i], b = line[(i + 1) % line.size()];
      if ((a.y <= point.y) == (b.y <= point.y)) continue;
      if ((Cross(a, b, point) > 0) == (a.y < b.y)) winding += a.y < b.y ? 1 : -1;
    }
  return winding != 0;
}

// Every corner that lies on the side of another triangle would let the background through there.
void ExpectNoGaps(const std::vector<Triangle2>& triangles) {
  for (const Triangle2& triangle : triangles)
    for (const Vec2 corner : triangle)
      for (const Triangle2& other : triangles)
        for (int i = 0; i < 3; ++i) {
          const Vec2 a = other[i], b = other[(i + 1) % 3];
          const double length = std::hypot(b.x - a.x, b.y - a.y);
          const double along = ((corner.x - a.x) * (b.x - a.x) + (corner.y - a.y) * (b.y - a.y)) / length;
          EXPECT_FALSE(along > 1e-6 && along < length - 1e-6 && std::abs(Cross(a, b, corner)) / length < 1e-9)
              << corner.x << " " << corner.y << " on " << a.x << " " << a.y << " to " << b.x << " " << b.y;
        }
}

Line Rectangle(double left, double bottom, double right, double top) {
  return {{left, bottom}, {right, bottom}, {right, top}, {left, top}};
}
Line Reversed(Line line) { return {line.rbegin(), line.rend()}; }

TEST(PolygonFillTest, FillsWhatLinesEnclose) {
  const struct {
    const char* name;
    std::vector<Line> lines;
    double area;
  } cases[] = {{"nothing", {{}, {{1, 1}}, {{0, 0}, {1, 1}}, {{0, 0}, {2, 0}, {1, 0}}}, 0},
               {"a square", {Rectangle(0, 0, 4, 4)}, 16},
               {"a square the other way around", {Reversed(Rectangle(0, 0, 4, 4))}, 16},
               {"a hole", {Rectangle(0, 0, 4, 4), Reversed(Rectangle(1, 1, 2, 3))}, 14},
               {"a floor that rises by a rounding error",
                {{{-1, -10.562357702838753}, {0, -10.562357702838751}, {2, -10.562357702838751}, {1, 0}, {-1, 0}}},
                2.5 * 10.562357702838752},
               {"an island in a hole",
                {Rectangle(0, 0, 9, 9), Reversed(Rectangle(1, 1, 8, 8)), Rectangle(3, 2, 5, 5)},
                81 - 49 + 6},
               {"a hole that touches the border", {Rectangle(0, 0, 4, 4), Reversed(Rectangle(0, 1, 2, 3))}, 12},
               {"overlapping squares", {Rectangle(0, 0, 4, 4), Rectangle(2, 1, 6, 3)}, 20},
               {"neighbours", {Rectangle(0, 0, 1, 4), Rectangle(1, 1, 3, 2)}, 6},
               {"a bow", {{{0, 0}, {4, 4}, {4, 0}, {0, 4}}}, 8},
               {"teeth", {{{0, 0}, {7, 0}, {7, 3}, {6, 1}, {5, 3}, {4, 1}, {3, 3}, {2, 1}, {1, 3}, {0, 1}}}, 14},
               {"steps", {{{0, 0}, {3, 0}, {3, 1}, {2, 1}, {2, 2}, {1, 2}, {1, 3}, {0, 3}}}, 6}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    const std::vector<Triangle2> triangles = FillPolygons(test.lines);
    EXPECT_NEAR(AreaOf(triangles), test.area, 1e-9);
    ExpectNoGaps(triangles);
  }
}

TEST(PolygonFillTest, FillsPlanesInSpace) {
  // A frame on x + z = 1.
  const std::vector<std::vector<Vec3>> lines{{{0, 0, 1}, {4, 0, -3}, {4, 3, -3}, {0, 3, 1}},
                                             {{1, 1, 0}, {1, 2, 0}, {2, 2, -1}, {2, 1, -1}}};
  double area = 0;
  for (const auto& [a, b, c] : FillPolygons(lines)) {
    EXPECT_NEAR(a.x + a.z, 1, 1e-9);
    area += Length(Cross(b - a, c - a)) / 2;
  }
  EXPECT_NEAR(area, (12 - 1) * std::sqrt(2), 1e-9);
  EXPECT_TRUE(FillPolygons(std::vector<std::vector<Vec3>>{{}, {{1, 1, 1}}, {{0, 0, 0}, {1, 1, 1}}}).empty());
}

TEST(PolygonFillTest, FillsTangles) {
  std::mt19937 random(7);
  const auto number = [&] { return static_cast<double>(random() % 1000) / 50; };
  for (int round = 0; round < 60; ++round) {
    std::vector<Line> lines(1 + round % 3);
    for (Line& line : lines)
      for (int i = 0; i < 3 + round % 8; ++i) line.push_back({number(), number()});
    const std::vector<Triangle2> triangles = FillPolygons(lines);
    for (int i = 0; i < 300; ++i) {
      const Vec2 point{number() + 0.0137, number() + 0.0071};
      int covered = 0;
      for (const auto& [a, b, c] : triangles)
        covered += Cross(a, b, point) > 0 && Cross(b, c, point) > 0 && Cross(c, a, point) > 0;
      EXPECT_EQ(covered, IsInside(lines, point)) << "round " << round << " at " << point.x << " " << point.y;
    }
    ExpectNoGaps(triangles);
  }
}

}  // namespace
}  // namespace kvn::kernel
