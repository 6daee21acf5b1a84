// Meshes in glTF files that aren't stored as they are shown: packed ones, and those that change their shape.
#include <draco/compression/encode.h>
#include <draco/mesh/triangle_soup_mesh_builder.h>
#include <gtest/gtest.h>

#include "base/base64.h"
#include "kernel/formats/models.h"

namespace kvn::kernel {
namespace {

std::string Uri(std::string_view bytes) { return "data:application/octet-stream;base64," + ToBase64(bytes); }

// A triangle that follows a joint 5 above it.
TEST(GltfPackedTest, MeshesAreUnpackedWithTheirJoints) {
  draco::TriangleSoupMeshBuilder builder;
  builder.Start(1);
  const int positions = builder.AddAttribute(draco::GeometryAttribute::POSITION, 3, draco::DT_FLOAT32);
  const float a[] = {0, 0, 0}, b[] = {4, 0, 0}, c[] = {0, 2, 0};
  builder.SetAttributeValuesForFace(positions, draco::FaceIndex(0), a, b, c);
  const int joints = builder.AddAttribute(draco::GeometryAttribute::GENERIC, 4, draco::DT_UINT8);
  const int weights = builder.AddAttribute(draco::GeometryAttribute::GENERIC, 4, draco::DT_FLOAT32);
  const uint8_t joint[] = {1, 0, 0, 0};
  const float weight[] = {1, 0, 0, 0};
  builder.SetAttributeValuesForFace(joints, draco::FaceIndex(0), joint, joint, joint);
  builder.SetAttributeValuesForFace(weights, draco::FaceIndex(0), weight, weight, weight);
  const std::unique_ptr<draco::Mesh> mesh = builder.Finalize();
  draco::EncoderBuffer buffer;
  ASSERT_TRUE(draco::Encoder().EncodeMeshToBuffer(*mesh, &buffer).ok());
  const std::string size = std::to_string(buffer.size());
  const std::string file = R"({"asset":{"version":"2.0"},"extensionsRequired":["KHR_draco_mesh_compression"],
"scenes":[{"nodes":[0,1,2]}],"nodes":[{"mesh":0,"skin":0},{},{"translation":[0,0,5]}],"skins":[{"joints":[1,2]}],
"accessors":[{"componentType":5126,"count":3,"type":"VEC3"},{"componentType":5121,"count":3,"type":"VEC4"},
 {"componentType":5126,"count":3,"type":"VEC4"}],
"meshes":[{"primitives":[{"attributes":{"POSITION":0,"JOINTS_0":1,"WEIGHTS_0":2},"extensions":{
  "KHR_draco_mesh_compression":{"bufferView":0,"attributes":{"POSITION":0,"JOINTS_0":1,"WEIGHTS_0":2}}}}]}],
"bufferViews":[{"buffer":0,"byteLength":)" +
                           size + R"(}],"buffers":[{"byteLength":)" + size + R"(,"uri":")" +
                           Uri({buffer.data(), buffer.size()}) + "\"}]}";
  const Ref<ModelFile> model = Load(Source::Memory("a.gltf", file), Everything()).model;
  ASSERT_TRUE(model);
  EXPECT_LT(Distance(BoxOf(FirstItem(Child(*model->roots.at(0), 0))).max, {4, 2, 5}), 1e-3);
}

// A triangle whose second point follows a joint that lies 5 above, and whose third is drawn out by half a shape.
TEST(GltfPackedTest, MeshesStandAsTheirJointsAndShapesSay) {
  std::string bytes;
  const auto add = [&](std::initializer_list<float> values) {
    for (const float value : values) bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  };
  add({0, 0, 0, 1, 0, 0, 0, 1, 0}), add({0, 0, 0, 0, 0, 0, 0, 8, 0});
  add({1, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 0});
  bytes.append({0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0});
  const std::string file = R"({"asset":{"version":"2.0"},"scenes":[{"nodes":[0,1,2]}],
"nodes":[{"name":"Flag","mesh":0,"skin":0,"translation":[7,7,7]},{"name":"Foot"},{"name":"Top","translation":[0,0,5]}],
"skins":[{"joints":[1,2]}],"meshes":[{"weights":[0.5],"primitives":[
  {"attributes":{"POSITION":0,"WEIGHTS_0":2,"JOINTS_0":3},"targets":[{"POSITION":1}]}]}],
"accessors":[{"bufferView":0,"componentType":5126,"count":3,"type":"VEC3"},
 {"bufferView":0,"byteOffset":36,"componentType":5126,"count":3,"type":"VEC3"},
 {"bufferView":0,"byteOffset":72,"componentType":5126,"count":3,"type":"VEC4"},
 {"bufferView":0,"byteOffset":120,"componentType":5121,"count":3,"type":"VEC4"}],
"bufferViews":[{"buffer":0,"byteLength":132}],"buffers":[{"byteLength":132,"uri":")" +
                           Uri(bytes) + "\"}]}";
  const Ref<ModelFile> model = Load(Source::Memory("a.gltf", file), Everything()).model;
  ASSERT_TRUE(model);
  const ProductOccurrence& flag = Child(*model->roots.at(0), 0);
  const Box box = BoxOf(FirstItem(flag));
  const Matrix4x4 place = flag.location->ToMatrix();
  EXPECT_LT(Distance(place.TransformPoint(box.max), {1, 5, 5}), 1e-5);
  EXPECT_LT(Distance(place.TransformPoint(box.min), {0, 0, 0}), 1e-5);
}

}  // namespace
}  // namespace kvn::kernel
