#include "kernel/formats/jt/parts.h"

#include <Standard_Failure.hxx>
#include <charconv>
#include <map>
#include <numeric>

#include "base/report.h"
#include "kernel/engines/triangle_tree.h"
#include "kernel/formats/jt/brep.h"
#include "kernel/formats/jt/names.h"
#include "kernel/formats/jt/shapes.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel::jt {
namespace {

constexpr double kMetre = 1000;

// Versions have different numbers in front of it.
std::string_view StreamIn(std::string_view content) {
  const size_t start = content.find(std::string_view("PS\0\0", 4));
  if (start == std::string_view::npos) throw Damage{};
  return content.substr(start);
}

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

void PaintBody(RepresentationItem& item, const std::vector<uint16_t>& styles) {
  if (!styles.empty() && std::ranges::count(styles, styles[0]) == std::ssize(styles)) {
    if (styles[0] != Graphics::kNone) item.EditGraphics().style = styles[0];
    return;
  }
  auto* const model = As<BrepModel>(&item);
  for (uint32_t i = 0; i < styles.size() && model && model->brep; ++i) {
    if (styles[i] == Graphics::kNone) continue;
    const Graphics* const known = model->brep->FaceGraphics(i);
    Graphics graphics = known ? *known : Graphics();
    graphics.style = styles[i];
    model->brep->SetFaceGraphics(i, graphics);
  }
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
    if (!text || property.key != kNameKey) continue;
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

std::string LayerOf(const Node& node) {
  for (const Property& property : node.properties)
    if (const auto* const text = std::get_if<std::string>(&property.value); text && property.key == kLayerKey)
      return *text;
  return {};
}

// What users said of a piece of a part.
std::vector<Ref<Attribute>> ItemAttributes(const Node& node) {
  std::vector<Ref<Attribute>> attributes;
  for (const Property& property : node.properties) {
    if (!property.key.ends_with(kUserKeyEnd) || property.key == kLayerKey) continue;
    attributes.push_back(Make<Attribute>(property.key.substr(0, property.key.size() - kUserKeyEnd.size())));
    attributes.back()->values.push_back({{}, property.value});
  }
  return attributes;
}

bool TellsOfItem(const Node& node) {
  return !NameOf(node).empty() || std::ranges::any_of(node.properties, [](const Property& property) {
    return property.key.ends_with(kUserKeyEnd);
  });
}

void ApplyLayer(const Node& node, GraphicEntity& entity) {
  const std::string text = LayerOf(node);
  uint16_t layer = 0;
  const char* const end = text.data() + text.size();
  if (!text.empty() && std::from_chars(text.data(), end, layer).ptr == end) SetLayer(entity, layer);
}

Ref<PartDefinition> PartReader::Read(const Node& node) {
  auto part = Make<PartDefinition>();
  std::vector<TransmittedItem> bodies;
  if (options_.geometry) bodies = ExactBodies(node);
  const auto count =
      std::ranges::count_if(bodies, [](const TransmittedItem& body) { return Is<BrepModel>(body.item.get()); });
  if (count > 0) Describe(node, bodies);
  // What has no exact geometry is a mesh, or a line, beside what has some.
  AddMeshes(node, {count > 0, count < std::ssize(bodies)}, *part);
  for (TransmittedItem& body : bodies) part->items.push_back(std::move(body.item));
  return part->items.empty() ? nullptr : part;
}

std::vector<TransmittedItem> PartReader::BodiesIn(const Reference& reference) {
  const std::string content = file_.ContentOf(reference.segment);
  if (reference.kind == Reference::XtBrep) return ReadTransmittedBodies(StreamIn(content), kMetre / unit_);
  Bytes in = file_.BytesOf(content);
  Element element = NextElement(in);
  return reference.kind == Reference::Wireframe ? ReadWires(element.content) : ReadBrep(element.content);
}

// None where there is nothing that can be read: then the meshes stand for it.
std::vector<TransmittedItem> PartReader::ExactBodies(const Node& node) {
  std::vector<TransmittedItem> bodies;
  for (const Reference& reference : node.references) {
    if (reference.kind != Reference::XtBrep && reference.kind != Reference::JtBrep &&
        reference.kind != Reference::Wireframe)
      continue;
    const auto report = [&] {
      const std::string name = NameOf(node);
      Report(Severity::Warning, "The exact geometry of " + (name.empty() ? "a part" : name) + " can't be read");
    };
    try {
      std::ranges::move(BodiesIn(reference), std::back_inserter(bodies));
    } catch (const Damage&) {
      report();
    } catch (const ReadFailure&) {
      report();
    } catch (const Standard_Failure& failure) {
      ThrowIfOutOfMemory(failure);
      report();
    }
  }
  return bodies;
}

// The meshes have the colours, and the groups around them what users said. They number the faces that they were made of:
// through all bodies, in the order of their identifiers there.
void PartReader::Describe(const Node& node, std::vector<TransmittedItem>& bodies) {
  const std::vector<Shape> shapes = ShapesBelow(node, {JtOptions::Detail::Coarse});
  std::vector<uint16_t> styles;
  for (const Shape& shape : shapes) styles.push_back(looks_.StyleOf(shape.look));
  if (styles.empty()) return;
  if (std::ranges::all_of(shapes, &Shape::is_hidden))
    for (const TransmittedItem& body : bodies) SetShow(*body.item, false);
  const bool is_one = std::ranges::count(styles, styles[0]) == std::ssize(styles);
  for (const TransmittedItem& body : bodies)
    if (is_one && styles[0] != Graphics::kNone) body.item->EditGraphics().style = styles[0];
  if (is_one && std::ranges::none_of(
                    shapes, [](const Shape& shape) { return shape.teller && !ItemAttributes(*shape.teller).empty(); }))
    return;

  const std::vector<uint32_t> shape_of = ShapesOfFaces(shapes);
  size_t count = 0, next = 0;
  for (const TransmittedItem& body : bodies) count += body.faces.size();
  if (shape_of.size() != count) {  // also where a face was lost
    if (!is_one) PaintByPlace(shapes, styles, bodies);
    return;
  }
  for (TransmittedItem& body : bodies) {
    std::vector<uint32_t> places(body.faces.size());
    std::iota(places.begin(), places.end(), 0);
    std::ranges::sort(places, {}, [&](uint32_t place) { return body.faces[place]; });
    std::vector<uint16_t> of_body(places.size(), Graphics::kNone);
    const Node* teller = nullptr;
    for (const uint32_t place : places) {
      const uint32_t shape = shape_of[next++];
      if (shape == kNoIndex) continue;
      of_body[place] = styles[shape];
      if (!teller) teller = shapes[shape].teller;
    }
    PaintBody(*body.item, of_body);
    if (teller) std::ranges::move(ItemAttributes(*teller), std::back_inserter(body.item->EditAttributes()));
  }
}

// For each face that a mesh numbers, the index of the shape that shows it.
std::vector<uint32_t> PartReader::ShapesOfFaces(const std::vector<Shape>& shapes) {
  std::vector<uint32_t> shape_of;
  for (uint32_t i = 0; i < shapes.size(); ++i)
    for (const SceneMesh& mesh : MeshesOf(*shapes[i].node))
      for (const SceneMesh::FaceRun& run : mesh.faces) {
        constexpr uint32_t kMostFaces = 10'000'000;
        if (run.face >= kMostFaces) continue;
        if (run.face >= shape_of.size()) shape_of.resize(run.face + 1, kNoIndex);
        shape_of[run.face] = i;
      }
  return shape_of;
}

// Where no numbers tell, as in version 8, a face looks like the mesh that lies on it.
void PartReader::PaintByPlace(const std::vector<Shape>& shapes, const std::vector<uint16_t>& styles,
                              const std::vector<TransmittedItem>& bodies) {
  std::vector<TreeTriangle> triangles;
  for (uint32_t i = 0; i < shapes.size(); ++i)
    for (SceneMesh& mesh : MeshesOf(*shapes[i].node)) {
      if (mesh.kind != SceneMesh::Triangles) continue;
      Move(mesh, shapes[i].place);
      for (size_t j = 0; j + 3 <= mesh.indexes.size(); j += 3)
        triangles.push_back(
            {{mesh.Point(mesh.indexes[j]), mesh.Point(mesh.indexes[j + 1]), mesh.Point(mesh.indexes[j + 2])}, i});
    }
  const TriangleTree tree(std::move(triangles));
  for (const TransmittedItem& body : bodies) {
    if (!Is<BrepModel>(body.item.get())) continue;
    const Ref<RepresentationItem> copy(body.item->Clone());  // the body is meshed when and as the host wants it
    if (!copy->Tessellate(MeshParameters::OfLevel(0))) continue;
    const auto* const mesh = As<Tessellation3D>(copy->tessellation());
    if (!mesh || !mesh->has_faces) continue;
    std::vector<uint16_t> of_body;
    for (const TessellationFace& face : mesh->faces) {
      Vec3 middle;
      double greatest = 0;
      ForEachTriangle(*mesh, face, [&](const Triangle& triangle) {
        std::array<Vec3, 3> corners;
        for (size_t i = 0; i < 3; ++i) corners[i] = mesh->Point(triangle.corners[i].point);
        const double area = Length(Cross(corners[1] - corners[0], corners[2] - corners[0]));
        if (area > greatest) greatest = area, middle = (corners[0] + corners[1] + corners[2]) * (1 / 3.0);
      });
      const auto hit = tree.Nearest(middle);
      of_body.push_back(hit && greatest > 0 ? styles[tree[hit->triangle].owner] : Graphics::kNone);
    }
    PaintBody(*body.item, of_body);
  }
}

std::vector<PartReader::Shape> PartReader::ShapesBelow(const Node& node, const JtOptions& options) const {
  std::vector<Shape> shapes, open;
  const auto visit = [&](const Shape& father) {
    const std::vector<uint32_t> children = ShownChildren(graph_, *father.node, options);
    for (size_t i = children.size(); i-- > 0;) {
      const Node& child = graph_.At(children[i]);
      if (!child.has_shapes || child.has_products) continue;
      const bool tells = TellsOfItem(child);
      open.push_back({&child, PlaceOf(graph_, child) * father.place, looks_.Below(father.look, child),
                      father.is_hidden || child.is_ignored, tells || !child.IsShape() ? &child : father.item,
                      tells ? &child : father.teller});
    }
  };
  visit({&node, {}, {}, false, &node});
  while (!open.empty()) {
    const Shape next = open.back();
    open.pop_back();
    if (next.node->IsShape()) shapes.push_back(next);
    else visit(next);
    // Groups may be used again and again.
    if (shapes.size() > file_.budget().nodes.left()) throw ReadFailure{ReadStatus::TooBig};
  }
  return shapes;
}

// Shapes in a group that say nothing of themselves are pieces of one body, such as the faces of one colour.
void PartReader::AddMeshes(const Node& node, const Exact& exact, PartDefinition& part) {
  if (exact.surfaces && exact.curves) return;
  std::vector<std::pair<SceneItem, const Node*>> items;  // and who tells of them
  std::map<std::pair<const Node*, bool>, size_t> known;
  std::vector<uint16_t> styles;
  for (const Shape& shape : ShapesBelow(node, options_.jt)) {
    const bool is_wire = shape.node->type == Type::PolylineSet || shape.node->type == Type::PointSet;
    if (is_wire ? exact.curves : exact.surfaces) continue;
    const auto [place, is_new] = known.try_emplace({shape.item, shape.is_hidden}, items.size());
    if (is_new) items.emplace_back(SceneItem(), shape.teller);
    SceneItem& item = items[place->second].first;
    item.is_hidden = shape.is_hidden;
    if (is_new && shape.teller) item.name = NameOf(*shape.teller), item.attributes = ItemAttributes(*shape.teller);
    styles.push_back(looks_.StyleOf(shape.look));
    for (SceneMesh& mesh : MeshesOf(*shape.node)) {
      Move(mesh, shape.place);
      looks_.PlaceTexture(shape.look, mesh);
      mesh.material = static_cast<uint32_t>(styles.size() - 1);
      item.meshes.push_back(std::move(mesh));
    }
  }
  for (auto& [from, teller] : items) {
    SceneBody body;
    body.items.push_back(std::move(from));
    for (Ref<RepresentationItem>& item : ItemsOf(body, styles)) {
      if (teller) ApplyLayer(*teller, *item);
      part.items.push_back(std::move(item));
    }
  }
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
