// Exact bodies of CATIA V5 that are put together along their meshes.
#include <gtest/gtest.h>

#include <Geom_Plane.hxx>
#include <algorithm>

#include "kernel/engines/mass_properties.h"
#include "kernel/formats/catia/outline_body.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using namespace catia;

struct Boxes {
  // Each corner of a box has a bit for each of its coordinates.
  void Add(double low, double high, bool is_hollow) {
    // Going round the corners as listed makes (b - a) x (c - a) point out of the box: 0, 4, 6
    // gives minus x.
    constexpr uint32_t kSides[][4] = {{0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4},
                                      {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}};
    const auto first = static_cast<uint32_t>(outline.points.size());
    for (uint32_t corner = 0; corner < 8; ++corner) {
      const auto at = [&](int bit) { return corner >> bit & 1 ? high : low; };
      outline.points.emplace_back(at(0), at(1), at(2));
      // Setting a bit leads to a neighbour further up, so each of the 12 edges is added once, from
      // its lower end.
      for (const uint32_t other : {corner | 1, corner | 2, corner | 4})
        if (other != corner) outline.edges.push_back({first + corner, first + other});
    }
    for (const auto& side : kSides) {
      uint32_t corners[4];
      std::ranges::transform(side, corners, [&](uint32_t corner) { return first + corner; });
      // The normal of a hollow points into it, away from the material.
      if (is_hollow) std::ranges::reverse(corners);
      const auto [a, b, c, d] = corners;
      const gp_XYZ &at = outline.points[a], normal = (outline.points[b] - at).Crossed(outline.points[c] - at);
      outline.faces.push_back({normal.Normalized(), {{a, b, c}, {a, c, d}}});
      geometry.faces.push_back({0, new Geom_Plane(at, normal), normal.Normalized()});
    }
    outline.size = std::max(outline.size, high);
    // One curve for each edge of the outline; resize leaves those of earlier boxes as they were.
    geometry.edges.resize(outline.edges.size(),
                          {.kind = ExactEdge::Kind::Line, .faces = {ExactEdge::kAnyFace, ExactEdge::kAnyFace}});
  }

  Outline outline;
  ExactGeometry geometry;
};

// The hollow comes before the solid around it, so the result can't rest on the order. Two solids
// remain: the box of 1000 less the 8 of the hollow, and one of 27 that stands apart.
TEST(CatiaOutlineTest, HollowsBelongToTheSolidAroundThem) {
  Boxes boxes;
  boxes.Add(4, 6, true);
  boxes.Add(0, 10, false);
  boxes.Add(20, 23, false);
  const ExactBody body = BodyAlong(boxes.outline, boxes.geometry);
  EXPECT_TRUE(body.is_solid);
  EXPECT_NEAR(PropertiesOf(*FromShape(body.shape)).volume.mass, 1000 - 8 + 27, 1e-6);
  EXPECT_EQ(body.shape.NbChildren(), 2);

  Boxes nothing_around;
  // A hollow that no solid surrounds is refused.
  nothing_around.Add(4, 6, true);
  EXPECT_THROW(BodyAlong(nothing_around.outline, nothing_around.geometry), Unreadable);
}

}  // namespace
}  // namespace kvn::kernel
