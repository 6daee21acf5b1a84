// PRC files: what was written comes back, and what others wrote is read.
#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <numbers>

#include "base/files.h"
#include "kernel/formats/load.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/geometry/surface_curve.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/node_names.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/units.h"
#include "kernel/tessellation/builder.h"
#include "kernel/tessellation/markup_stream.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

const std::string kModels = KVN_TEST_MODELS "/";

Ref<ModelFile> ReadBytes(const std::string& bytes) {
  auto model = Make<ModelFile>();
  ReadPrc(Source::Memory("model.prc", bytes), {}, *model);
  return model;
}

// Reads the file without any of the library's code: every section must end within its last byte.
void ExpectSoundSections(const std::string& bytes) {
  const auto path = std::filesystem::temp_directory_path() / ("kvn_prc_" + std::to_string(getpid()) + ".prc");
  std::ofstream(path, std::ios::binary) << bytes;
  const std::string command = "python3 " KVN_TEST_MODELS "/../tools/prc/prc_dump.py --check " + path.string();
  EXPECT_EQ(std::system(command.c_str()), 0);
  std::filesystem::remove(path);
}

// Writing what was read gives the same bytes, so nothing was lost on the way.
Ref<ModelFile> ExpectLossless(const ModelFile& model) {
  const std::string bytes = WritePrc(model);
  ExpectSoundSections(bytes);
  const Ref<ModelFile> again = ReadBytes(bytes);
  EXPECT_TRUE(WritePrc(*again) == bytes);
  return again;
}

TEST(PrcTest, CadModelsComeBackWhole) {
  for (const char* name : {"assembly.stp", "inches.stp", "part_box.stp", "part_rod.stp", "inches.igs"}) {
    SCOPED_TRACE(name);
    const LoadedModel loaded = Load(Source::File(kModels + name), {});
    ASSERT_TRUE(loaded.model);
    const Ref<ModelFile> again = ExpectLossless(*loaded.model);
    const auto parts = loaded.model->Parts(), new_parts = again->Parts();
    ASSERT_EQ(parts.size(), new_parts.size());
    for (size_t i = 0; i < parts.size(); ++i) {
      const auto* body = As<BrepModel>(parts[i]->items.at(0).get());
      const auto* new_body = As<BrepModel>(new_parts[i]->items.at(0).get());
      if (!body) continue;
      ASSERT_TRUE(new_body && new_body->brep);
      const Box box = *body->brep->BoundingBox(), new_box = *new_body->brep->BoundingBox();
      EXPECT_LT(Distance(box.min, new_box.min) + Distance(box.max, new_box.max), 1e-6);
    }
  }
}

// --- files of another writer (asymptote): spheres, cubes, cylinders and cones in several forms

struct Measured {
  size_t triangles = 0;
  double area = 0;
};
Measured Measure(RepresentationItem& item) {
  Measured measured;
  const auto* const mesh = As<Tessellation3D>(item.tessellation());
  if (!mesh) return measured;
  for (const TessellationFace& face : mesh->faces)
    EXPECT_TRUE(ForEachTriangle(*mesh, face, [&](const Triangle& triangle) {
      const Vec3 a = mesh->Point(triangle.corners[0].point), b = mesh->Point(triangle.corners[1].point);
      ++measured.triangles;
      measured.area += Length(Cross(b - a, mesh->Point(triangle.corners[2].point) - a)) / 2;
    }));
  return measured;
}

std::optional<Color> ColorOf(const RepresentationItem& item) {
  const Style* const style = item.graphics() ? Tables().StyleAt(item.graphics()->style) : nullptr;
  return style ? ColorOf(*style) : std::nullopt;
}

TEST(PrcTest, ReadsExactAndCompressedBodiesOfOthers) {
  for (const auto& [name, first_quarter] : {std::pair("compressed_bodies.prc", 0), {"exact_and_meshes.prc", 3}}) {
    SCOPED_TRACE(name);
    const LoadedModel loaded = Load(Source::File(kModels + "prc/" + name), {});
    ASSERT_TRUE(loaded.model);
    const ProductOccurrence& root = *loaded.model->roots.at(0);
    EXPECT_EQ(root.name(), "root");
    // Four quarters of a red sphere.
    for (int i = 0; i < 4; ++i) {
      RepresentationItem& item = *root.InheritedPart()->items.at(first_quarter + i);
      const Box box = BoxOf(item);
      const double radius = (box.max.z - box.min.z) / 2;
      EXPECT_NEAR(Measure(item).area, std::numbers::pi * radius * radius, 0.05 * radius * radius);
      EXPECT_EQ(ColorOf(item), (Color{1, 0, 0}));
    }
  }
}

TEST(PrcTest, ReadsMeshesWithoutNormals) {
  const LoadedModel loaded = Load(Source::File(kModels + "prc/exact_and_meshes.prc"), {});
  RepresentationItem& cube = *loaded.model->roots.at(0)->InheritedPart()->items.at(0);
  EXPECT_EQ(ColorOf(cube), (Color{0, 0, 1}));
  const auto& mesh = static_cast<const Tessellation3D&>(*cube.tessellation());
  const double side = BoxOf(cube).max.z - BoxOf(cube).min.z;
  EXPECT_EQ(Measure(cube).triangles, 12);
  EXPECT_NEAR(Measure(cube).area, 6 * side * side, 1e-3 * side);
  ForEachTriangle(mesh, mesh.faces[0], [&](const Triangle& triangle) {
    for (const Corner& corner : triangle.corners)
      EXPECT_GT(Dot(NormalOf(mesh, triangle, corner), FacetNormal(mesh, triangle)), 0.99);
  });
}

}  // namespace
}  // namespace kvn::kernel
