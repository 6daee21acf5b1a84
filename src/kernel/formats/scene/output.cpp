#include "kernel/formats/scene/output.h"

#include <algorithm>
#include <math_Jacobi.hxx>

#include "kernel/formats/scene/motion.h"
#include "kernel/formats/scene/viewers.h"
#include "kernel/formats/shared/placement.h"

namespace kvn::kernel {

std::string UniqueNames::Add(std::string_view wanted, std::string_view otherwise) {
  std::string name(wanted.empty() ? otherwise : wanted);
  for (char& c : name)
    if (static_cast<uint8_t>(c) < 0x20 || refused_.find(c) != std::string::npos) c = '_';
  if (taken_.insert(name).second) return name;
  for (uint32_t& number = last_[name];;)
    if (std::string numbered = name + '_' + std::to_string(++number); taken_.insert(numbered).second) return numbered;
}

namespace {

void ForEachBody(const Scene& scene, const std::vector<SceneNode>& nodes, const Matrix4x4& above,
                 const SceneBodyVisitor& function) {
  for (const SceneNode& node : nodes) {
    const Matrix4x4 placement = node.placement * above;
    if (node.body < scene.bodies.size()) function(node, scene.bodies[node.body], placement);
    ForEachBody(scene, node.children, placement, function);
  }
}

Vec3 Row(const Matrix4x4& matrix, int i) { return {matrix.m[4 * i], matrix.m[4 * i + 1], matrix.m[4 * i + 2]}; }

bool IsSheared(const Matrix4x4& matrix) {
  const Vec3 x = Normalized(Row(matrix, 0)), y = Normalized(Row(matrix, 1)), z = Normalized(Row(matrix, 2));
  return std::max({std::abs(Dot(x, y)), std::abs(Dot(y, z)), std::abs(Dot(z, x))}) > 1e-6;
}

// The rotation after which the matrix does nothing but scale and turn: the axes along which it stretches.
Matrix4x4 StretchedAxes(const Matrix4x4& matrix) {
  math_Matrix products(1, 3, 1, 3);
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) products(i + 1, j + 1) = Dot(Row(matrix, i), Row(matrix, j));
  const math_Jacobi axes(products);
  if (!axes.IsDone()) return {};
  const math_Matrix vectors = axes.Vectors();  // in its columns
  Matrix4x4 rotation;
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) rotation.m[4 * i + j] = vectors(i + 1, j + 1);
  if (rotation.Determinant() < 0)
    for (int i = 0; i < 3; ++i) rotation.m[4 * i] *= -1;
  return rotation;
}

}  // namespace

void ForEachBody(const Scene& scene, const SceneBodyVisitor& function) {
  ForEachBody(scene, scene.roots, {}, function);
}

Trs Decompose(const Matrix4x4& placement) {
  Trs trs;
  trs.translation = {placement.m[12], placement.m[13], placement.m[14]};
  const Vec3 x = Row(placement, 0), y = Row(placement, 1), z = Row(placement, 2);
  trs.scale = {Length(x), Length(y), Length(z)};
  if (placement.Determinant() < 0) trs.scale.z *= -1;
  // A flat placement leaves axes open.
  trs.x = trs.scale.x != 0 ? x * (1 / trs.scale.x) : Vec3{1, 0, 0};
  trs.y = trs.scale.y != 0 ? y * (1 / trs.scale.y) : Vec3{0, 1, 0};
  trs.z = Cross(trs.x, trs.y);
  return trs;
}

void SplitShears(std::vector<SceneNode>& nodes) {
  for (SceneNode& node : nodes) {
    SplitShears(node.children);
    if (!node.motions.empty() || !IsSheared(node.placement)) continue;  // motions have no shears
    SceneNode inner;
    inner.placement = StretchedAxes(node.placement);
    inner.body = std::exchange(node.body, kNoIndex);
    inner.children = std::move(node.children);
    node.placement = inner.placement.Inverse() * node.placement;
    node.children.clear();
    node.children.push_back(std::move(inner));
  }
}

namespace {

// Lines and points that look alike are one mesh: there may be thousands.
void Join(SceneMesh mesh, std::vector<SceneMesh>& meshes) {
  const auto known = std::ranges::find_if(meshes, [&](const SceneMesh& other) {
    return other.kind == mesh.kind && other.material == mesh.material && other.colors.empty() == mesh.colors.empty();
  });
  if (mesh.kind == SceneMesh::Triangles || known == meshes.end()) return meshes.push_back(std::move(mesh));
  const auto first = static_cast<uint32_t>(known->VertexCount());
  known->points.insert(known->points.end(), mesh.points.begin(), mesh.points.end());
  known->colors.insert(known->colors.end(), mesh.colors.begin(), mesh.colors.end());
  for (const uint32_t vertex : mesh.indexes) known->indexes.push_back(first + vertex);
}

bool HasFaces(const SceneItem& item) {
  return std::ranges::any_of(item.meshes, [](const SceneMesh& mesh) { return mesh.kind == SceneMesh::Triangles; });
}

struct OwnBody {
  uint32_t index;
  bool is_hidden;
};
using OwnBodies = std::vector<OwnBody>;

// Makes a body of each item with faces, where there are several, and of what is hidden beside others. All else stays
// with the body that had them.
OwnBodies TakeItems(size_t of, std::vector<SceneBody>& bodies) {
  std::vector<SceneItem> items = std::exchange(bodies[of].items, {});
  const bool has_several = std::ranges::count_if(items, HasFaces) > 1;
  OwnBodies made;
  for (SceneItem& item : items) {
    if (item.is_hidden || (has_several && HasFaces(item))) {
      made.push_back({static_cast<uint32_t>(bodies.size()), item.is_hidden});
      const std::string name = item.name.empty() ? bodies[of].name : item.name;
      bodies.push_back({.name = name, .meshes = std::move(item.meshes), .attributes = std::move(item.attributes)});
    } else {
      if ((HasFaces(item) || items.size() == 1) && item.name != bodies[of].name) bodies[of].item_name = item.name;
      for (SceneMesh& mesh : item.meshes) Join(std::move(mesh), bodies[of].meshes);
    }
  }
  return made;
}

void ShowApart(SceneNode& node, const std::vector<OwnBodies>& items, const std::vector<SceneBody>& bodies) {
  for (SceneNode& child : node.children) ShowApart(child, items, bodies);
  if (node.body == kNoIndex) return;
  std::vector<SceneNode> nodes;
  const auto add = [&](std::string name, uint32_t body, bool is_hidden) -> SceneNode& {
    SceneNode& own = nodes.emplace_back();
    own.name = std::move(name), own.body = body, own.is_hidden = is_hidden;
    return own;
  };
  for (const auto& [body, is_hidden] : items[node.body]) {
    SceneNode& own = add(bodies[body].name, body, is_hidden || node.is_hidden);
    own.attributes = bodies[body].attributes;
    std::erase_if(node.attributes, [&](const auto& one) { return std::ranges::count(own.attributes, one) > 0; });
  }
  if (bodies[node.body].meshes.empty()) node.body = kNoIndex;
  const bool has_others = !nodes.empty() || !node.children.empty();
  if (node.is_hidden && has_others && node.body != kNoIndex) add(node.name, std::exchange(node.body, kNoIndex), true);
  node.is_hidden &= !has_others;
  std::ranges::move(node.children, std::back_inserter(nodes));
  node.children = std::move(nodes);
}

}  // namespace

void ShowItemsApart(Scene& scene) {
  std::vector<OwnBodies> items(scene.bodies.size());
  for (size_t body = 0; body < items.size(); ++body) items[body] = TakeItems(body, scene.bodies);
  for (SceneNode& root : scene.roots) ShowApart(root, items, scene.bodies);
}

namespace {

std::vector<SceneMesh*> MeshesOf(SceneBody& body) {
  std::vector<SceneMesh*> meshes;
  for (SceneMesh& mesh : body.meshes) meshes.push_back(&mesh);
  for (SceneItem& item : body.items)
    for (SceneMesh& mesh : item.meshes) meshes.push_back(&mesh);
  return meshes;
}

// The origin of the body; zero for most.
Vec3 TakeOrigin(SceneBody& body) {
  Box box;
  for (const SceneMesh* mesh : MeshesOf(body)) box.Extend(mesh->BoundingBox());
  const Vec3 origin = OriginFor(box);
  if (origin == Vec3()) return origin;
  const double from[] = {origin.x, origin.y, origin.z};
  for (SceneMesh* mesh : MeshesOf(body))
    for (size_t i = 0; i < mesh->points.size(); ++i) mesh->points[i] -= from[i % 3];
  return origin;
}

// Above: where the father counts from now.
void Place(SceneNode& node, const std::vector<Vec3>& origins, Vec3 above) {
  Vec3 origin = node.body < origins.size() ? origins[node.body] : Vec3();
  // What turns about its own origin keeps it.
  if (origin != Vec3() && !node.motions.empty()) {
    SceneNode inner;
    inner.body = std::exchange(node.body, kNoIndex);
    node.children.push_back(std::move(inner));
    origin = {};
  }
  if (origin != Vec3() || above != Vec3()) {
    node.placement = Moved(origin) * node.placement * Moved(-above);
    for (SceneMotion& motion : node.motions)
      for (MotionKey& key : motion.keys) key.position = key.position - above;
  }
  node.origin = origin;
  for (SceneNode& child : node.children) Place(child, origins, origin);
}

// Positions of motions are single floats: those far away count from a node around.
void PlaceFarMotions(SceneNode& node) {
  for (SceneNode& child : node.children) PlaceFarMotions(child);
  constexpr double kFar = 1 << 17;  // from there floats are a hundredth apart
  Box way;
  for (const SceneMotion& motion : node.motions)
    for (const MotionKey& key : motion.keys) way.Extend(key.position);
  const Vec3 origin = OriginFor(way);
  if (Length(origin) < kFar) return;
  for (SceneMotion& motion : node.motions)
    for (MotionKey& key : motion.keys) key.position = key.position - origin;
  node.placement = node.placement * Moved(-origin);
  SceneNode around;
  around.placement = Moved(origin);
  around.children.push_back(std::move(node));
  node = std::move(around);
}

}  // namespace

void PlaceFarBodies(Scene& scene) {
  for (SceneNode& root : scene.roots) PlaceFarMotions(root);
  std::vector<Vec3> origins;
  for (SceneBody& body : scene.bodies) origins.push_back(TakeOrigin(body));
  if (std::ranges::all_of(origins, [](Vec3 origin) { return origin == Vec3(); })) return;
  for (SceneNode& root : scene.roots) Place(root, origins, {});
}

void TurnYUp(Scene& scene) {
  const Matrix4x4 turned = YUpToZUp().Inverse();
  for (Ref<Camera>& camera : scene.cameras) camera = MovedCamera(*camera, turned);
  for (SceneNode& root : scene.roots) {
    root.placement = root.placement * turned;
    for (SceneMotion& motion : root.motions)
      for (MotionKey& key : motion.keys) key = KeyOf(key.ToMatrix() * turned, key.time);
  }
}

SceneMaterial DefaultMaterial() {
  SceneMaterial material;
  material.name = "Default";
  material.diffuse = Color{0.8f, 0.8f, 0.8f};
  return material;
}

std::string_view ExtensionOf(const ScenePicture& picture) {
  return picture.values.format == PictureFormat::Jpg ? "jpg" : "png";
}

std::vector<std::string> WritePictures(const Scene& scene, OutputFiles& files) {
  std::vector<std::string> names;
  UniqueNames unique("/\\:*?\"<>| ");
  const std::string title = SplitPath(files.path()).name;
  for (const ScenePicture& picture : scene.pictures) {
    names.push_back(unique.Add(title + "_" + picture.name, {}) + "." + std::string(ExtensionOf(picture)));
    const auto& bytes = picture.values.bytes;
    OutputFile& file = files.Beside(names.back());
    if (!file.IsOpen() || !file.Write({reinterpret_cast<const char*>(bytes.data()), bytes.size()}))
      throw WriteFailure{};
  }
  return names;
}

}  // namespace kvn::kernel
