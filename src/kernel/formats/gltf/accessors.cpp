#include "kernel/formats/gltf/accessors.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace kvn::kernel {
namespace {

template <class T>
constexpr int kComponentType = 0;
template <>
constexpr int kComponentType<int8_t> = 5120;
template <>
constexpr int kComponentType<uint8_t> = 5121;
template <>
constexpr int kComponentType<uint16_t> = 5123;
template <>
constexpr int kComponentType<uint32_t> = 5125;
template <>
constexpr int kComponentType<float> = 5126;

}  // namespace

size_t GltfAccessors::ViewOf(Kind kind) {
  const auto known = std::find_if(views_.begin(), views_.end(), [&](const View& view) { return view.kind == kind; });
  if (known != views_.end()) return static_cast<size_t>(known - views_.begin());
  views_.push_back({kind, {}});
  return views_.size() - 1;
}

template <class T>
size_t GltfAccessors::Add(Kind kind, const std::vector<T>& values, const char* type, size_t count,
                          const JsonObject& more) {
  const size_t view = ViewOf(kind);
  std::string& bytes = views_[view].bytes;
  JsonObject accessor = more;
  accessor.Add("bufferView", view).Add("byteOffset", bytes.size()).Add("componentType", kComponentType<T>);
  accessors_.Add(accessor.Add("count", count).Add("type", type));
  bytes.append(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
  bytes.resize((bytes.size() + 3) / 4 * 4);
  return accessors_.size() - 1;
}

size_t GltfAccessors::AddPoints(const std::vector<float>& points) {
  constexpr float kLargest = std::numeric_limits<float>::max();
  std::array<float, 3> min{kLargest, kLargest, kLargest}, max{-kLargest, -kLargest, -kLargest};
  for (size_t i = 0; i < points.size(); ++i)
    if (std::isfinite(points[i])) {
      min[i % 3] = std::min(min[i % 3], points[i]);
      max[i % 3] = std::max(max[i % 3], points[i]);
    }
  const JsonObject extent = JsonObject().Add("min", JsonArray::Of(min)).Add("max", JsonArray::Of(max));
  return Add(Points, points, "VEC3", points.size() / 3, extent);
}

size_t GltfAccessors::AddNormals(const std::vector<float>& normals) {
  if (!small_) return Add(Normals, normals, "VEC3", normals.size() / 3);
  std::vector<int8_t> bytes;
  bytes.reserve(normals.size() / 3 * 4);
  for (size_t i = 0; i < normals.size(); ++i) {
    bytes.push_back(static_cast<int8_t>(std::lround(127 * std::clamp(normals[i], -1.f, 1.f))));
    if (i % 3 == 2) bytes.push_back(0);
  }
  return Add(Normals, bytes, "VEC3", normals.size() / 3, JsonObject().Add("normalized", true));
}

size_t GltfAccessors::AddTexturePoints(const std::vector<float>& points) {
  return Add(TexturePoints, points, "VEC2", points.size() / 2);
}

size_t GltfAccessors::AddColors(const std::vector<uint8_t>& colors) {
  return Add(Colors, colors, "VEC4", colors.size() / 4, JsonObject().Add("normalized", true));
}

size_t GltfAccessors::AddIndexes(const std::vector<uint32_t>& indexes, size_t vertex_count) {
  if (vertex_count > UINT16_MAX) return Add(Indexes, indexes, "SCALAR", indexes.size());
  return Add(Indexes, std::vector<uint16_t>(indexes.begin(), indexes.end()), "SCALAR", indexes.size());
}

size_t GltfAccessors::AddKeys(const std::vector<float>& values, size_t dimension) {
  static constexpr const char* kTypes[] = {"SCALAR", "SCALAR", "VEC2", "VEC3", "VEC4"};
  JsonObject extent;
  if (dimension == 1 && !values.empty())  // times are in their order
    extent.Add("min", JsonArray::Of(std::array{values.front()})).Add("max", JsonArray::Of(std::array{values.back()}));
  return Add(Keys, values, kTypes[dimension], values.size() / dimension, extent);
}

size_t GltfAccessors::AddFile(const std::vector<uint8_t>& bytes) {
  views_.push_back({Files, {bytes.begin(), bytes.end()}});
  return views_.size() - 1;
}

std::string GltfAccessors::Finish(JsonObject& document) {
  std::string all;
  JsonArray views;
  for (View& view : views_) {
    JsonObject entry;
    entry.Add("buffer", 0).Add("byteOffset", all.size()).Add("byteLength", view.bytes.size());
    const int strides[] = {12, small_ ? 4 : 12, 8, 4};  // of what belongs to vertices
    if (view.kind < Indexes) entry.Add("byteStride", strides[view.kind]).Add("target", 34962);
    if (view.kind == Indexes) entry.Add("target", 34963);
    views.Add(entry);
    all += std::exchange(view.bytes, {});
    all.resize((all.size() + 3) / 4 * 4);
  }
  document.AddUnlessEmpty("accessors", accessors_).AddUnlessEmpty("bufferViews", views);
  return all;
}

}  // namespace kvn::kernel
