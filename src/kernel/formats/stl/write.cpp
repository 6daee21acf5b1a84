#include "base/report.h"
#include "kernel/formats/scene/output.h"
#include "kernel/formats/stl/stl.h"

namespace kvn::kernel {
namespace {

// Calls f(normal, corners) for each triangle of a body where it stands.
template <class F>
void ForEachFacet(const SceneBody& body, const Matrix4x4& placement, F&& f) {
  const bool is_mirrored = placement.Determinant() < 0;
  for (const SceneMesh& mesh : body.meshes) {
    for (size_t i = 0; i + 3 <= mesh.indexes.size(); i += 3) {
      Vec3 corners[3];
      for (int j = 0; j < 3; ++j)
        corners[j] = placement.TransformPoint(mesh.Point(mesh.indexes[i + (is_mirrored ? 2 - j : j)]));
      f(Normalized(Cross(corners[1] - corners[0], corners[2] - corners[0])), corners);
    }
  }
}

void WriteText(const Scene& scene, TextOutput& output) {
  const auto write = [&](Vec3 v) {
    for (const double value : {v.x, v.y, v.z}) output << ' ' << static_cast<float>(value);
    output << '\n';
  };
  // Many programs read the first solid of a file only, so there is one for all.
  const std::string name = scene.roots.empty() ? std::string() : UniqueNames().Add(scene.roots[0].name, "model");
  output << "solid " << name << '\n';
  ForEachBody(scene, [&](const SceneNode&, const SceneBody& body, const Matrix4x4& placement) {
    ForEachFacet(body, placement, [&](Vec3 normal, const Vec3(&corners)[3]) {
      output << "facet normal", write(normal);
      output << "outer loop\n";
      for (const Vec3& corner : corners) output << "vertex", write(corner);
      output << "endloop\nendfacet\n";
    });
  });
  output << "endsolid " << name << '\n';
}

void WriteBinary(const Scene& scene, TextOutput& output) {
  const auto write = [&](const auto& value) {
    output << std::string_view(reinterpret_cast<const char*>(&value), sizeof value);
  };
  size_t count = 0;
  ForEachBody(scene, [&](const SceneNode&, const SceneBody& body, const Matrix4x4&) {
    for (const SceneMesh& mesh : body.meshes) count += mesh.indexes.size() / 3;
  });
  if (count > UINT32_MAX) throw WriteFailure{};
  std::string header = "Binary STL";  // what begins with "solid" would be taken for text
  header.resize(80, ' ');
  output << header;
  write(static_cast<uint32_t>(count));
  ForEachBody(scene, [&](const SceneNode&, const SceneBody& body, const Matrix4x4& placement) {
    ForEachFacet(body, placement, [&](Vec3 normal, const Vec3(&corners)[3]) {
      for (const Vec3& v : {normal, corners[0], corners[1], corners[2]})
        for (const double value : {v.x, v.y, v.z}) write(static_cast<float>(value));
      write(uint16_t{0});
    });
  });
}

bool IsTooFar(const Scene& scene) {
  constexpr double kRounding = 6e-8, kVisible = 1e-4;
  bool is_too_far = false;
  ForEachBody(scene, [&](const SceneNode&, const SceneBody& body, const Matrix4x4& placement) {
    Box box;
    for (const SceneMesh& mesh : body.meshes) box.Extend(placement.TransformBox(mesh.BoundingBox()));
    is_too_far |= Length((box.min + box.max) * 0.5) * kRounding > kVisible * box.Diagonal();
  });
  return is_too_far;
}

}  // namespace

void WriteStl(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  const Scene scene = SceneOf(model, options, UnitOf(model, options), {.lines = false});
  if (IsTooFar(scene))
    Report(Severity::Warning,
           "The format has single floats only: what is small and far from the origin loses its details");
  TextOutput output(files.main());
  if (options.text) WriteText(scene, output);
  else WriteBinary(scene, output);
  output.Flush();
}

}  // namespace kvn::kernel
