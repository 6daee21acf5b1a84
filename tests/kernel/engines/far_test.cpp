// Models that stand in a national grid: half a million metres east, five million north. What is small keeps its shape
// there, in memory and in every format that can hold it.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <gp_Ax2.hxx>
#include <numbers>

#include "base/files.h"
#include "base/report.h"
#include "kernel/engines/hidden_lines.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/engines/section.h"
#include "kernel/formats/models.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/formats/write.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/model/place.h"
#include "kernel/model/transformation.h"
#include "kernel/render/renderer.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr Vec3 kFar{5e8, 5.4e9, 3e5};  // in millimetres

// A plate of 80 x 60 x 20 with a hole.
Ref<BrepModel> Plate(Vec3 at) {
  const gp_Pnt corner(at.x, at.y, at.z), centre(at.x + 30, at.y + 30, at.z);
  const TopoDS_Shape block = BRepPrimAPI_MakeBox(corner, 80, 60, 20).Shape();
  const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2(centre, gp::DZ()), 10, 20).Shape();
  auto plate = Make<BrepModel>(FromShape(BRepAlgoAPI_Cut(block, hole).Shape()));
  plate->solid = true;
  return plate;
}

Ref<ProductOccurrence> Product(const char* name, const Ref<BrepModel>& body, Vec3 place) {
  auto occurrence = Make<ProductOccurrence>();
  occurrence->set_name(name);
  occurrence->part = Make<PartDefinition>();
  occurrence->part->items = {body};
  if (place != Vec3()) occurrence->location.Reset(Make<CartesianTransformation>(Frame{{place}}).get());
  return occurrence;
}

// Two plates: the first is modelled where it stands, the second is placed there.
Ref<ModelFile> Plates(Vec3 at) {
  auto model = Make<ModelFile>();
  auto root = Make<ProductOccurrence>();
  root->set_name("Plates");
  root->AddChild(Product("modelled", Plate(at), {}).get());
  root->AddChild(Product("placed", Plate({}), at + Vec3{100.3, 0, 0}).get());
  model->roots = {root};
  return model;
}

struct Measured {
  Box box;
  double area = 0, volume = 0;
  size_t points = 0;  // fewer where neighbouring faces share them
};

// By the triangles of each body, from a point beside it; in millimetres.
std::vector<Measured> Measure(const ModelFile& model, Vec3 from) {
  std::vector<Measured> bodies;
  ForEachItem(model, [&](RepresentationItem& item, const Place& place) {
    const auto* const mesh = As<Tessellation3D>(item.tessellation());
    if (!mesh) return;
    Measured& body = bodies.emplace_back();
    body.points = mesh->PointCount();
    for (const TessellationFace& face : mesh->faces)
      ForEachTriangle(*mesh, face, [&](const Triangle& triangle) {
        Vec3 p[3];
        for (int i = 0; i < 3; ++i) {
          p[i] = place.placement.TransformPoint(mesh->Point(triangle.corners[i].point)) * model.unit - from;
          body.box.Extend(p[i]);
        }
        const Vec3 across = Cross(p[1] - p[0], p[2] - p[0]);
        body.area += Length(across) / 2, body.volume += Dot(across, p[0]) / 6;
      });
  });
  std::ranges::sort(bodies, {}, [](const Measured& body) { return body.box.min.x; });
  return bodies;
}

void ExpectSame(const std::vector<Measured>& far, const std::vector<Measured>& near, double shift) {
  ASSERT_GT(near.size(), 1);
  ASSERT_EQ(far.size(), near.size());
  for (size_t i = 0; i < near.size(); ++i) {
    EXPECT_LT(Distance(far[i].box.min, near[i].box.min), shift);
    EXPECT_LT(Distance(far[i].box.max - far[i].box.min, near[i].box.max - near[i].box.min), 1e-4);
    EXPECT_EQ(far[i].points, near[i].points);
    EXPECT_NEAR(far[i].area, near[i].area, 1e-6 * near[i].area);
    EXPECT_NEAR(far[i].volume, near[i].volume, 1e-6 * near[i].volume);
  }
}

TEST(FarTest, EveryFormatKeepsTheShapeOfWhatIsFarAway) {
  const Ref<ModelFile> near = Plates({}), far = Plates(kFar);
  ExpectSame(Measure(*far, kFar), Measure(*near, {}), 1e-4);
  constexpr std::pair<const char*, uint32_t> kFormats[] = {
      {".prc", format::Prc}, {".stp", format::Step}, {".igs", format::Iges},
      {".u3d", format::U3d}, {".glb", format::Gltf}, {".fbx", format::Fbx},
      {".obj", format::Obj}, {".wrl", format::Vrml}, {".3mf", format::Manufacturing3d}};
  for (const auto& [extension, format] : kFormats) {
    SCOPED_TRACE(extension);
    std::vector<Measured> measured[2];
    for (const auto& [model, from, to] : {std::tuple(near, Vec3(), &measured[0]), {far, kFar, &measured[1]}}) {
      const std::string path = TemporaryPath(extension);
      ASSERT_EQ(Write(*model, format, path, {}), WriteStatus::Written);
      const Ref<ModelFile> again = Load(Source::File(path), Everything()).model;
      ASSERT_TRUE(again);
      *to = Measure(*again, from);
    }
    ExpectSame(measured[1], measured[0], 1e-3);
  }

  const std::string packed = WritePrc(*far, {.geometry = false, .mesh_tolerance = 0.01});
  const Ref<ModelFile> again = Load(Source::Memory("far.prc", packed), Everything()).model;
  ASSERT_TRUE(again);
  for (const Measured& body : Measure(*again, kFar)) EXPECT_NEAR(body.volume, Measure(*near, {})[0].volume, 100);
}

// Its points would lie hundreds of millimetres apart: there the host is told.
TEST(FarTest, AFormatOfSingleFloatsSaysSo) {
  for (const Vec3 at : {Vec3(), kFar}) {
    static std::string reports;
    reports.clear();
    SetReportSink([](Severity, const char*, const char* text) { reports += text; });
    EXPECT_EQ(Write(*Plates(at), format::Stl, TemporaryPath(".stl"), {}), WriteStatus::Written);
    SetReportSink(nullptr);
    EXPECT_EQ(reports.find("loses its details") != std::string::npos, at == kFar) << reports;
  }
}

Pixels Picture(const ModelFile& model, Vec3 at) {
  const RenderCamera camera{at + Vec3{300, -200, 250}, at + Vec3{90, 30, 10}, {0, 0, 1}, true, 200};
  const RenderOptions::Section cut{at + Vec3{0, 25, 0}, {0, -1, 0}};
  return Collect(Render(model, camera, {.width = 200, .height = 200, .edges = true, .section = cut}));
}

TEST(FarTest, EnginesAndPicturesSeeNoDifference) {
  const Ref<ModelFile> near = Plates({}), far = Plates(kFar);
  const std::vector<uint8_t> expected = Picture(*near, {}).rgba, shown = Picture(*far, kFar).rgba;
  ASSERT_EQ(shown.size(), expected.size());
  size_t different = 0;
  for (size_t i = 0; i < shown.size(); ++i) different += std::abs(shown[i] - expected[i]) > 8;
  EXPECT_LT(different, shown.size() / 1000);

  const auto sections = [](ModelFile& model, Vec3 at) {
    std::vector<double> areas;
    PartMeshes meshes(PartMeshes::Exact);
    for (const PlacedBody& body : VisibleBodiesOf(model)) {
      const PlacedMesh mesh = meshes.At(*body.item, body.placement);
      const Section cut(mesh.placement.Inverse().TransformPoint(at + Vec3{0, 25, 0}), {0, 1, 0});
      double area = 0;
      for (const SectionOutline& outline : cut.Cut(*mesh.part)) area += cut.AreaOf(outline);
      areas.push_back(area);
      const MassProperties mass = PropertiesOf(*As<BrepModel>(body.item)->brep, body.placement);
      EXPECT_NEAR(mass.volume.mass, (80 * 60 - 100 * std::numbers::pi) * 20, 0.1);
      const auto* const facets = As<Tessellation3D>(body.item->tessellation());
      const MassProperties rough = PropertiesOf(*facets, body.placement);
      EXPECT_NEAR(rough.volume.mass, mass.volume.mass, 1e-3 * mass.volume.mass);
      EXPECT_LT(Distance(rough.volume.center, mass.volume.center), 0.1);
      EXPECT_LT(Distance(mass.volume.center - at, Vec3{areas.size() == 1 ? 40.7 : 141., 30, 10}), 0.1);
    }
    return areas;
  };
  EXPECT_THAT(sections(*far, kFar), testing::Pointwise(testing::DoubleNear(1e-3), sections(*near, {})));

  // Drawings, with the view beside the model or at the origin.
  const auto drawn = [](ModelFile& model, Vec3 view_at) {
    HiddenLines view(Matrix4x4(Placement{view_at, {1, 0, 0}, {0, 0.6, 0.8}}).Inverse());
    PartMeshes meshes(PartMeshes::Exact);
    for (const PlacedBody& body : VisibleBodiesOf(model)) view.Add(meshes.At(*body.item, body.placement));
    ProgressScope progress("", 10);
    double length = 0;
    for (const ViewLine& line : view.Compute(progress, 10))
      if (line.visible) length += Length(*line.curve, line.curve->interval());
    return length;
  };
  const double lines = drawn(*near, {});
  EXPECT_GT(lines, 700);
  EXPECT_NEAR(drawn(*far, kFar), lines, 0.01);
  EXPECT_NEAR(drawn(*far, {}), lines, 0.01);
}

// Single floats there are half a metre apart: boxes that counted from the origin would all overlap.
TEST(FarTest, SearchesLookAtFewTriangles) {
  std::vector<TreeTriangle> field;
  for (int x = 0; x < 100; ++x)
    for (int y = 0; y < 100; ++y) {
      const Vec3 at = kFar + Vec3{double(x), double(y), 0};
      field.push_back({{at, at + Vec3{1, 0, 0}, at + Vec3{0, 1, 0}}});
    }
  const TriangleTree tree(std::move(field));
  const Vec3 from = kFar + Vec3{50.2, 50.2, 3};
  const auto hit = tree.Nearest(from);
  ASSERT_TRUE(hit);
  EXPECT_NEAR(hit->distance, 3, 1e-5);
  int tried = 0;
  tree.Search(
      9.5, [&](const TriangleTree::Boxes& boxes) { return TriangleTree::SquareDistances(boxes, tree.InBoxes(from)); },
      [&](uint32_t, double limit) { return ++tried, limit; });
  EXPECT_LT(tried, 50);
}

}  // namespace
}  // namespace kvn::kernel
