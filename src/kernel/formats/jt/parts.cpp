#include "kernel/formats/jt/parts.h"

#include <map>

#include "kernel/formats/jt/shapes.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel::jt {
namespace {

void Move(SceneMesh& mesh, const Matrix4x4& place) {
  if (place.IsIdentity()) return;
  for (size_t i = 0; i + 3 <= mesh.points.size(); i += 3) {
    const Vec3 moved = place.TransformPoint({mesh.points[i], mesh.points[i + 1], mesh.points[i + 2]});
    mesh.points[i] = moved.x, mesh.points[i + 1] = moved.y, mesh.points[i + 2] = moved.z;
  }
  for (size_t i = 0; i + 3 <= mesh.normals.size(); i += 3) {
    const Vec3 turned = place.TransformNormal({mesh.normals[i], mesh.normals[i + 1], mesh.normals[i + 2]});
    const double values[] = {turned.x, turned.y, turned.z};
    for (size_t j = 0; j < 3; ++j) mesh.normals[i + j] = static_cast<float>(values[j]);
  }
  if (mesh.kind != SceneMesh::Triangles || place.Determinant() >= 0) return;
  for (size_t i = 0; i + 3 <= mesh.indexes.size(); i += 3) std::swap(mesh.indexes[i], mesh.indexes[i + 1]);
}

}  // namespace

std::vector<uint32_t> ShownChildren(const Graph& graph, const Node& node, const JtOptions& options) {
  const std::vector<uint32_t>& children = node.children;
  if (node.type == Type::Switch) {
    if (node.chosen < 0 || static_cast<size_t>(node.chosen) >= children.size()) return {};
    return {children[static_cast<size_t>(node.chosen)]};
  }
  if (!node.IsLod()) return children;
  // The first is the finest. Where the one that was asked for shows nothing, the nearest does.
  const auto last = static_cast<ptrdiff_t>(children.size()) - 1;
  const ptrdiff_t wanted = options.detail == JtOptions::Detail::Fine     ? 0
                           : options.detail == JtOptions::Detail::Medium ? last / 2
                                                                         : last;
  for (ptrdiff_t distance = 0; distance <= last; ++distance)
    for (const ptrdiff_t at : {wanted + distance, wanted - distance}) {
      if (at < 0 || at > last) continue;
      const uint32_t child = children[static_cast<size_t>(at)];
      if (graph.At(child).has_shapes || graph.At(child).has_products) return {child};
    }
  return {};
}

Matrix4x4 PlaceOf(const Graph& graph, const Node& node) {
  Matrix4x4 place;
  for (const uint32_t id : node.attributes)
    if (const auto found = graph.places.find(id); found != graph.places.end()) place = found->second * place;
  return place;
}

std::string NameOf(const Node& node) {
  for (const Property& property : node.properties) {
    const auto* const text = std::get_if<std::string>(&property.value);
    if (!text || property.key != "JT_PROP_NAME") continue;
    // "bolt.part;2;17:" is the seventeenth bolt, in its second version.
    std::string name = *text;
    if (const size_t instance = name.rfind(';'); name.ends_with(':') && instance != std::string::npos && instance > 0)
      if (const size_t version = name.rfind(';', instance - 1); version != std::string::npos) name.resize(version);
    for (const std::string_view ending : {".part", ".asm"})
      if (name.size() > ending.size() && name.ends_with(ending)) name.resize(name.size() - ending.size());
    return name;
  }
  return {};
}

Ref<PartDefinition> PartReader::Read(const Node& node) {
  auto part = Make<PartDefinition>();
  AddMeshes(node, *part);
  return part->items.empty() ? nullptr : part;
}

std::vector<PartReader::Shape> PartReader::ShapesBelow(const Node& node) const {
  std::vector<Shape> shapes, open;
  const auto visit = [&](const Shape& father) {
    const std::vector<uint32_t> children = ShownChildren(graph_, *father.node, options_.jt);
    for (size_t i = children.size(); i-- > 0;) {
      const Node& child = graph_.At(children[i]);
      if (!child.has_shapes || child.has_products) continue;
      open.push_back({&child, PlaceOf(graph_, child) * father.place, looks_.Below(father.look, child),
                      father.is_hidden || child.is_ignored});
    }
  };
  visit({&node, {}, {}, false});
  while (!open.empty()) {
    const Shape next = open.back();
    open.pop_back();
    if (next.node->IsShape()) shapes.push_back(next);
    else visit(next);
    // Groups may be used again and again.
    if (shapes.size() > kMaxSceneNodes) throw ReadFailure{ReadStatus::TooBig};
  }
  return shapes;
}

// Shapes without names are pieces of one body, such as the faces of one colour.
void PartReader::AddMeshes(const Node& node, PartDefinition& part) {
  std::map<std::pair<std::string, bool>, SceneItem> items;
  std::vector<uint16_t> styles;
  for (const Shape& shape : ShapesBelow(node)) {
    const std::string name = NameOf(*shape.node);
    SceneItem& item = items[{name, shape.is_hidden}];
    item.name = name, item.is_hidden = shape.is_hidden;
    styles.push_back(looks_.StyleOf(shape.look));
    for (SceneMesh& mesh : MeshesOf(*shape.node)) {
      Move(mesh, shape.place);
      looks_.PlaceTexture(shape.look, mesh);
      mesh.material = static_cast<uint32_t>(styles.size() - 1);
      item.meshes.push_back(std::move(mesh));
    }
  }
  SceneBody body;
  for (auto& [key, item] : items) body.items.push_back(std::move(item));
  for (Ref<RepresentationItem>& item : ItemsOf(body, styles)) part.items.push_back(std::move(item));
}

std::vector<SceneMesh> PartReader::MeshesOf(const Node& node) {
  std::vector<SceneMesh> meshes;
  for (const Reference& reference : node.references) {
    if (!reference.IsShape()) continue;
    try {
      for (SceneMesh& mesh : ReadShape(file_, reference.segment)) meshes.push_back(std::move(mesh));
    } catch (const Damage&) {
      ++lost_;
    }
  }
  return meshes;
}

}  // namespace kvn::kernel::jt
