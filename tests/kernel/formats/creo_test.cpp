#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <numbers>

#include "kernel/formats/models.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// Half a cylinder, and a sheet whose edges are known in its parameters only.
TEST(CreoTest, SurfacesAndEdgesMakeBodies) {
  const Ref<ModelFile> model = Load(Source::File(kModels + "half.neu"), Everything()).model;
  ASSERT_TRUE(model);
  EXPECT_EQ(model->unit, 25.4);
  const auto& items = model->roots.at(0)->part->items;
  ASSERT_THAT(items, SizeIs(2));
  const auto *solid = As<BrepModel>(items[0].get()), *sheet = As<BrepModel>(items[1].get());
  ASSERT_TRUE(solid && solid->solid && sheet && !sheet->solid);
  GProp_GProps volume, area;
  BRepGProp::VolumeProperties(ShapeOf(*solid->brep), volume);
  BRepGProp::SurfaceProperties(ShapeOf(*sheet->brep), area);
  EXPECT_NEAR(volume.Mass(), std::numbers::pi, 1e-6);
  EXPECT_NEAR(area.Mass(), 6, 1e-6);
}

TEST(CreoTest, AssembliesPlaceOtherFiles) {
  const LoadedModel loaded = Load(Source::File(kModels + "pair.neu"), Everything());
  ASSERT_EQ(loaded.status, ReadStatus::Read) << "a component is missing";
  EXPECT_TRUE(loaded.model->unit_from_cad);
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  EXPECT_THAT(NamesBelow(root), ElementsAre("pair", " HALF", " HALF"));
  const Matrix4x4 place = Child(root, 1).location->ToMatrix();
  EXPECT_EQ((Vec3{place.m[12], place.m[13], place.m[14]}), (Vec3{0, -50.8, 0})) << "inches as millimetres";
}

TEST(CreoTest, NativeFilesHaveNoReader) {
  EXPECT_EQ(Load(Source::Memory("bolt.prt", "#UGC:2 PART 1234 \\\n#-END_OF_UGC_HEADER\n"), Everything()).status,
            ReadStatus::NoReader);
}

}  // namespace
}  // namespace kvn::kernel
