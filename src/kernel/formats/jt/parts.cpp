/*
 * Reads the part at a node of a JT graph. Read takes the exact geometry that the node refers to,
 * lets Paint give it the looks of the coarsest meshes, and has AddMeshes bring surfaces or lines
 * for which no exact geometry was read. Both get their shapes from ShapesBelow, which gathers
 * place, look and visibility on its way down the graph, and the meshes of these from MeshesOf.
 * NumberedPieces keeps for each part which numbers belong to which item.
 */
#include "kernel/formats/jt/parts.h"

#include <Standard_Failure.hxx>
#include <map>

#include "base/report.h"
#include "kernel/formats/jt/body_looks.h"
#include "kernel/formats/jt/brep.h"
#include "kernel/formats/jt/mesh_sides.h"
#include "kernel/formats/jt/names.h"
#include "kernel/formats/jt/node_properties.h"
#include "kernel/formats/jt/shapes.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel::jt {
namespace {

// In millimetres. Divided by unit_ it tells how many units make a metre: with 25.4 that is about
// 39.37.
constexpr double kMetre = 1000;

// Versions have different numbers in front of it.
std::string_view StreamIn(std::string_view content) {
  // The length is given because the text holds zeros, and would end at the first of them without
  // it. The result points into content, which has to outlive it.
  const size_t start = content.find(std::string_view("PS\0\0", 4));
  if (start == std::string_view::npos) throw Unreadable{};
  return content.substr(start);
}

bool IsWire(const Node& shape) { return shape.type == Type::PolylineSet || shape.type == Type::PointSet; }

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
  // A place that mirrors turns triangles inside out. Swapping two corners, so that 4, 5, 6 becomes
  // 5, 4, 6, turns them back.
  if (mesh.kind != SceneMesh::Triangles || place.Determinant() >= 0) return;
  for (size_t i = 0; i + 3 <= mesh.indexes.size(); i += 3) std::swap(mesh.indexes[i], mesh.indexes[i + 1]);
}

// The numbers of the faces of its item; empty where they can't be told.
std::vector<uint32_t> FaceNumbersOf(const std::vector<SceneMesh>& meshes) {
  std::vector<uint32_t> numbers;
  for (const SceneMesh& mesh : meshes) {
    if (mesh.kind != SceneMesh::Triangles || mesh.indexes.size() < 3) continue;
    // AddMeshes matches these numbers to faces by position, one for each mesh that has triangles.
    // A mesh with several faces, or none, would shift those after it, so then no number is told.
    if (mesh.faces.size() != 1) return {};
    numbers.push_back(mesh.faces[0].face);
  }
  return numbers;
}

}  // namespace

std::vector<uint32_t> ShownChildren(const Graph& graph, const Node& node, const JtOptions& options) {
  const std::vector<uint32_t>& children = node.children;
  if (node.type == Type::Switch) {
    // A switch whose choice is none of its children shows nothing.
    if (node.chosen < 0 || static_cast<size_t>(node.chosen) >= children.size()) return {};
    return {children[static_cast<size_t>(node.chosen)]};
  }
  if (!node.IsLod()) return children;
  // The first is the finest. Where the one that was asked for shows nothing, the nearest does.
  const auto last = static_cast<ptrdiff_t>(children.size()) - 1;
  const ptrdiff_t wanted = options.detail == JtOptions::Detail::Fine     ? 0
                           : options.detail == JtOptions::Detail::Medium ? last / 2
                                                                         : last;
  // With five levels and Medium, wanted is 2, and the search goes 2, 3, 1, 4, 0: of two that are
  // equally near, the coarser comes first. Without children, last is -1 and the loop doesn't run.
  for (ptrdiff_t distance = 0; distance <= last; ++distance)
    for (const ptrdiff_t at : {wanted + distance, wanted - distance}) {
      if (at < 0 || at > last) continue;
      const uint32_t child = children[static_cast<size_t>(at)];
      if (graph.At(child).has_shapes || graph.At(child).has_products) return {child};
    }
  return {};
}

Matrix4x4 PlaceOf(const Graph& graph, const Node& node) {
  // The left factor acts first, so a place later in the list is applied before those in front of
  // it. Attributes that are no places are passed over.
  Matrix4x4 place;
  for (const uint32_t id : node.attributes)
    if (const auto found = graph.places.find(id); found != graph.places.end()) place = found->second * place;
  return place;
}

Ref<PartDefinition> PartReader::Read(const Node& node) {
  auto part = Make<PartDefinition>();
  NumberedPieces pieces;
  std::vector<TransmittedItem> bodies;
  if (options_.geometry) bodies = ExactBodies(node);
  pieces.Add(bodies);
  // Exact items that aren't a BrepModel count as curves. Both this and Paint need the items in
  // place, so they come before the loop that moves them into the part.
  const auto count =
      std::ranges::count_if(bodies, [](const TransmittedItem& body) { return Is<BrepModel>(body.item.get()); });
  if (count > 0) Paint(node, bodies, pieces);
  // What has no exact geometry is a mesh, or a line, beside what has some.
  AddMeshes(node, {count > 0, count < std::ssize(bodies)}, *part, pieces);
  for (TransmittedItem& body : bodies) part->items.push_back(std::move(body.item));
  if (part->items.empty()) return nullptr;
  pieces_.insert_or_assign(part.get(), std::move(pieces));
  return part;
}

// The coarsest meshes tell what is to be known.
void PartReader::Paint(const Node& node, const std::vector<TransmittedItem>& bodies, const NumberedPieces& pieces) {
  std::vector<Shape> shapes = ShapesBelow(node, {JtOptions::Detail::Coarse});
  // Lines have to go before looks is filled, since an index into looks is also the one that
  // meshes_of takes for shapes.
  std::erase_if(shapes, [](const Shape& shape) { return IsWire(*shape.node); });
  std::vector<LookedMeshes> looks;
  for (const Shape& shape : shapes) looks.push_back({looks_.StyleOf(shape.look), shape.is_hidden, shape.teller});
  const auto meshes_of = [&](size_t i) {
    std::vector<SceneMesh> meshes = MeshesOf(*shapes[i].node);
    for (SceneMesh& mesh : meshes) Move(mesh, shapes[i].place);
    return meshes;
  };
  PaintBodies(looks, meshes_of, pieces, bodies);
}

std::vector<TransmittedItem> PartReader::BodiesIn(const Reference& reference) {
  // Has to stay alive while the stream is read, because StreamIn returns a view into it.
  const std::string content = file_.ContentOf(reference.segment);
  if (reference.kind == Reference::XtBrep)
    return ReadTransmittedBodies(StreamIn(content), kMetre / unit_, options_.parasolid);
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
      // BodiesIn throws before anything is moved, so a reference that fails adds nothing, and the
      // bodies of the others are kept.
      std::ranges::move(BodiesIn(reference), std::back_inserter(bodies));
    } catch (const Unreadable&) {
      report();
    } catch (const ReadFailure&) {
      report();
    } catch (const Standard_Failure& failure) {
      // Running out of memory says nothing about the file, so it is passed on and not reported as
      // geometry that can't be read.
      ThrowIfOutOfMemory(failure);
      report();
    }
  }
  return bodies;
}

std::vector<PartReader::Shape> PartReader::ShapesBelow(const Node& node, const JtOptions& options) const {
  std::vector<Shape> shapes, open;
  const auto visit = [&](const Shape& father) {
    const std::vector<uint32_t> children = ShownChildren(graph_, *father.node, options);
    // Backwards, so that the stack hands out the children in their own order.
    for (size_t i = children.size(); i-- > 0;) {
      const Node& child = graph_.At(children[i]);
      if (!child.has_shapes || child.has_products) continue;
      // A group, or a shape that tells of itself, begins an item; any other shape belongs to the
      // item of its father. The teller is the nearest node that tells, and may stand above the
      // item.
      const bool tells = TellsOfItem(child);
      open.push_back({&child, PlaceOf(graph_, child) * father.place, looks_.Below(father.look, child),
                      father.is_hidden || child.is_ignored, tells || !child.IsShape() ? &child : father.item,
                      tells ? &child : father.teller});
    }
  };
  // Starts without the place of the node itself, so points count from the part and not from what
  // is above it.
  visit({&node, {}, {}, false, &node});
  while (!open.empty()) {
    // A copy, since visit adds to open and may move its storage.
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
void PartReader::AddMeshes(const Node& node, const Exact& exact, PartDefinition& part, NumberedPieces& pieces) {
  if (exact.surfaces && exact.curves) return;
  std::vector<std::pair<SceneItem, const Node*>> items;  // and who tells of them
  std::map<std::pair<const Node*, bool>, size_t> known;
  std::vector<uint16_t> styles;
  for (const Shape& shape : ShapesBelow(node, options_.jt)) {
    if (IsWire(*shape.node) ? exact.curves : exact.surfaces) continue;
    // Shown and hidden shapes of one group become two items, as an item is hidden as a whole. The
    // value is the index that a new item gets in items.
    const auto [place, is_new] = known.try_emplace({shape.item, shape.is_hidden}, items.size());
    if (is_new) items.emplace_back(SceneItem(), shape.teller);
    SceneItem& item = items[place->second].first;
    item.is_hidden = shape.is_hidden;
    if (is_new && shape.teller) item.name = NameOf(*shape.teller), item.attributes = ItemAttributes(*shape.teller);
    styles.push_back(looks_.StyleOf(shape.look));
    for (SceneMesh& mesh : MeshesOf(*shape.node)) {
      Move(mesh, shape.place);
      looks_.PlaceTexture(shape.look, mesh);
      // The index of the style just added; ItemsOf gets the whole list to look it up.
      mesh.material = static_cast<uint32_t>(styles.size() - 1);
      item.meshes.push_back(std::move(mesh));
    }
  }
  // Meshes of nothing but themselves may be meant as they are.
  const bool is_of_body = std::ranges::any_of(node.references, [](const Reference& reference) {
    return reference.kind == Reference::XtBrep || reference.kind == Reference::JtBrep;
  });
  // Faces are numbered one after the other, but for those that are lost.
  size_t most_faces = 1000;
  for (const auto& [item, teller] : items) most_faces += 10 * item.meshes.size();
  for (auto& [from, teller] : items) {
    if (is_of_body) LetFacesLookOut(from.meshes);
    // Has to happen before the meshes are moved into the body.
    const std::vector<uint32_t> numbers = FaceNumbersOf(from.meshes);
    SceneBody body;
    body.items.push_back(std::move(from));
    for (const Ref<RepresentationItem>& item : ItemsOf(body, styles)) {
      if (teller) ApplyLayer(teller->properties, *item);
      const auto* const mesh = Is<PolyBrepModel>(item.get()) ? As<Tessellation3D>(item->tessellation()) : nullptr;
      // Numbers and faces are matched by position, so where their counts differ no face gets a
      // number.
      if (mesh && mesh->faces.size() == numbers.size())
        for (uint32_t i = 0; i < numbers.size(); ++i)
          if (numbers[i] < most_faces) pieces.SetFace(numbers[i], {item, i});
      part.items.push_back(item);
    }
  }
}

std::vector<SceneMesh> PartReader::MeshesOf(const Node& node) {
  std::vector<SceneMesh> meshes;
  for (const Reference& reference : node.references) {
    if (!reference.IsShape()) continue;
    try {
      // A shape that can't be read is counted and costs its own meshes; those of the other
      // references are kept.
      for (SceneMesh& mesh : ReadShape(file_, reference.segment)) meshes.push_back(std::move(mesh));
    } catch (const Unreadable&) {
      ++lost_;
    }
  }
  return meshes;
}

}  // namespace kvn::kernel::jt
