#include "kernel/tessellation/triangles.h"

#include <gmock/gmock.h>

#include <random>

#include "kernel/tessellation/flat_mesh.h"
#include "kernel/tessellation/indexing.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

// One group of five corners, or two triangles, of the kind. Corner i has point 3 i, normal 3 i (30 when there is but
// one) and texture point 2 i.
Ref<Tessellation3D> MeshOfKind(const TriangleKind& kind) {
  auto mesh = Make<Tessellation3D>();
  for (int i = 0; i < 6; ++i) mesh->AddPoint({double(i), double(i * i), 0});
  mesh->normals.resize(33);
  mesh->texture_coordinates.resize(12);
  TessellationFace face;
  face.triangle_kinds = kind.bit;
  std::vector<uint32_t>& words = mesh->triangulated_indexes;
  words = {7, 7, 7};
  face.triangulated_start = 3;
  const bool triangles = kind.shape == TriangleKind::Triangle;
  const uint32_t size = triangles ? 3 : 5;
  for (uint32_t first = 0; first < (triangles ? 6 : 1); first += 3) {
    if (kind.one_normal) words.push_back(30);
    for (uint32_t i = first; i < first + size; ++i) {
      if (!kind.one_normal) words.push_back(3 * i);
      if (kind.textured) words.push_back(2 * i);
      words.push_back(3 * i);
    }
  }
  if (triangles) face.triangulated_sizes = {2};
  else face.triangulated_sizes = {1, 5 | (kind.one_normal ? kOneNormalMark : 0)};
  mesh->faces.push_back(face);
  return mesh;
}

std::vector<uint32_t> PointsOf(const Tessellation3D& mesh) {
  std::vector<uint32_t> points;
  EXPECT_TRUE(ForEachTriangle(mesh, mesh.faces[0], [&](const Triangle& triangle) {
    for (const Corner& corner : triangle.corners) points.push_back(corner.point / 3);
  }));
  return points;
}

TEST(TrianglesTest, EveryKindIsRead) {
  for (const TriangleKind& kind : kTriangleKinds) {
    SCOPED_TRACE(kind.bit);
    const auto mesh = MeshOfKind(kind);
    const std::vector<uint32_t> expected =
        kind.shape == TriangleKind::Triangle ? std::vector<uint32_t>{0, 1, 2, 3, 4, 5}
        : kind.shape == TriangleKind::Fan    ? std::vector<uint32_t>{0, 1, 2, 0, 2, 3, 0, 3, 4}
                                             : std::vector<uint32_t>{1, 2, 0, 2, 1, 3, 3, 4, 2};
    EXPECT_EQ(PointsOf(*mesh), expected);
    ForEachTriangle(*mesh, mesh->faces[0], [&](const Triangle& triangle) {
      for (const Corner& corner : triangle.corners) {
        EXPECT_EQ(corner.normal, kind.one_normal ? 30 : corner.point);
        EXPECT_EQ(corner.texture, kind.textured ? corner.point / 3 * 2 : kNoIndex);
        EXPECT_EQ(corner.number, corner.point / 3);
      }
    });
    const auto counts = CountsOf(TriangleGroups::Of(*mesh, mesh->faces[0]));
    ASSERT_TRUE(counts);
    EXPECT_EQ(counts->words, mesh->triangulated_indexes.size() - 3);
    EXPECT_EQ(counts->triangles * 3, expected.size());
  }
}

TEST(TrianglesTest, KindsOfOneFaceFollowEachOther) {
  auto mesh = MeshOfKind(*FindTriangleKind(0x0002));
  const auto strip = MeshOfKind(*FindTriangleKind(0x0080));
  mesh->triangulated_indexes.insert(mesh->triangulated_indexes.end(), strip->triangulated_indexes.begin() + 3,
                                    strip->triangulated_indexes.end());
  TessellationFace& face = mesh->faces[0];
  face.triangle_kinds = 0x0082;
  face.triangulated_sizes = {2, 1, 5 | kOneNormalMark};
  EXPECT_THAT(PointsOf(*mesh), ElementsAre(0, 1, 2, 3, 4, 5, 1, 2, 0, 2, 1, 3, 3, 4, 2));
  face.styles = {10, 11, 12};
  std::vector<uint16_t> styles;
  ForEachTriangle(*mesh, face, [&](const Triangle& triangle) { styles.push_back(StyleOf(face, triangle)); });
  EXPECT_THAT(styles, ElementsAre(10, 11, 12, 12, 12));
}

// Whatever stands in the arrays, nothing outside of them is read: run this under the address sanitizer.
TEST(TrianglesTest, HostileMeshesDoNoHarm) {
  std::mt19937 random(1);
  const uint32_t values[] = {0, 1, 2, 3, 5, 15, 30, 0x40000000, 0x40000003, 0x7fffffff, 0xffffffff};
  const auto value = [&] { return values[random() % std::size(values)]; };
  size_t sound = 0;
  for (int i = 0; i < 5000; ++i) {
    auto mesh = MeshOfKind(kTriangleKinds[random() % std::size(kTriangleKinds)]);
    TessellationFace& face = mesh->faces[0];
    for (int change = 0; change < 2; ++change) {
      switch (random() % 6) {
        case 0:
          face.triangulated_start = value();
          break;
        case 1:
          face.triangle_kinds = static_cast<uint16_t>(random());
          break;
        case 2:
          face.triangulated_sizes[random() % face.triangulated_sizes.size()] = value();
          break;
        case 3:
          mesh->triangulated_indexes[random() % mesh->triangulated_indexes.size()] = value();
          break;
        case 4:
          mesh->triangulated_indexes.resize(1 + random() % 30);
          break;
        case 5:
          face.wire_start = value(), face.wire_sizes = {static_cast<uint16_t>(value()), 3};
          break;
      }
    }
    Vec3 sum;
    sound += ForEachTriangle(*mesh, face, [&](const Triangle& triangle) {
      for (const Corner& corner : triangle.corners)
        sum += mesh->Point(corner.point) + NormalOf(*mesh, triangle, corner);
    });
    ForEachEdge(*mesh, face, [&](const EdgeWire& edge) {
      for (uint32_t point : edge.points) sum += mesh->Point(point);
    });
    Flatten(*mesh);
    ComputeNormals(*mesh);
    SetMergedPoints(*mesh, std::vector<double>{0, 0, 0, 1, 1, 1, 0, 0, 0});
  }
  EXPECT_GT(sound, 250u);
  EXPECT_LT(sound, 4750u);
}

TEST(TrianglesTest, FlatMeshesSplitPointsWhereNormalsDiffer) {
  auto mesh = Make<Tessellation3D>();
  for (Vec3 point : {Vec3{0, 0, 0}, Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}}) mesh->AddPoint(point);
  mesh->normals = {0, 0, 1, -1, 0, 0};
  mesh->triangulated_indexes = {0, 0, 3, 6, 3, 0, 6, 9};
  TessellationFace face;
  face.triangle_kinds = 0x0020;
  face.triangulated_sizes = {1};
  mesh->faces = {face, face};
  mesh->faces[1].triangulated_start = 4;
  mesh->faces[1].styles = {3};
  const auto flat = Flatten(*mesh);
  ASSERT_TRUE(flat);
  EXPECT_EQ(flat->points.size(), 18u);
  EXPECT_EQ(flat->normals.size(), 18u);
  EXPECT_THAT(flat->indexes, ElementsAre(0, 3, 6, 9, 12, 15));
  EXPECT_THAT(flat->face_sizes, ElementsAre(3, 3));
  EXPECT_THAT(flat->face_styles, ElementsAre(Graphics::kNone, 3));
}

TEST(WiresTest, EdgesAreFoundByLoop) {
  auto mesh = Make<Tessellation3D>();
  for (int i = 0; i < 9; ++i) mesh->AddPoint({double(i), 0, 0});
  for (uint32_t i = 0; i < 9; ++i) mesh->wire_indexes.push_back(3 * i);
  TessellationFace face;
  face.wire_start = 1;
  face.wire_sizes = {3, 2, kEndOfLoop, 0, 2, kEndOfLoop};
  std::vector<std::vector<uint32_t>> edges;
  EXPECT_TRUE(ForEachEdge(*mesh, face, [&](const EdgeWire& edge) {
    edges.push_back({edge.loop, edge.edge, uint32_t(edge.points.size()), edge.points.empty() ? 0 : edge.points[0]});
  }));
  EXPECT_THAT(edges, ElementsAre(ElementsAre(0, 0, 3, 3), ElementsAre(0, 1, 2, 12), ElementsAre(1, 0, 0, 0),
                                 ElementsAre(1, 1, 2, 18)));
}

}  // namespace
}  // namespace kvn::kernel
