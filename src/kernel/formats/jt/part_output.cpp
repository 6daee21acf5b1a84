#include "kernel/formats/jt/part_output.h"

#include <charconv>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/product_tree.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::jt {
namespace {

// What an item has beside lines and points.
enum class Surfaces : uint8_t { None, Exact, Others };

Surfaces SurfacesOf(const RepresentationItem& item, const Place& place) {
  if (Is<PolyBrepModel>(&item)) return Surfaces::Others;
  const auto* const body = As<BrepModel>(&item);
  if (!body) return Surfaces::None;
  if (!body->brep) return Surfaces::Others;
  if (FacesOf(*body->brep).empty()) return Surfaces::None;
  return place.appearance.IsVisible() ? Surfaces::Exact : Surfaces::Others;  // bodies can't be hidden in the file
}

// What of a part can be exact. Readers take its exact geometry for all of its surfaces, so that others need a part of
// their own, and for all of its lines, which are exact only where all are.
struct ExactPart {
  std::vector<ProductTree::Piece> bodies, curves;
  bool has_other_surfaces = false, has_other_lines = false, is_lost = false;
};

ExactPart ExactPartOf(const PartDefinition& part, const Place& place) {
  ExactPart exact;
  const Matrix4x4 to_part = place.placement.Inverse();
  ForEachItem(part, place, [&](const RepresentationItem& item, const Place& at) {
    if (at.appearance.removed) return;
    const Surfaces surfaces = SurfacesOf(item, at);
    if (surfaces == Surfaces::Others) {
      exact.has_other_surfaces = true;
      return;
    }
    std::optional<ProductTree::Piece> piece;
    if (at.appearance.IsVisible() && !Is<PolyWire>(&item))  // which would fall apart at its corners
      piece = ProductTree::PieceOf(item, at.placement * to_part, at.appearance);
    if (piece) (surfaces == Surfaces::Exact ? exact.bodies : exact.curves).push_back(std::move(*piece));
    else if (surfaces == Surfaces::Exact) exact.is_lost = true;
    else exact.has_other_lines |= !Is<CoordinateSystem>(&item) && !Is<PlaneItem>(&item);  // never seen
  });
  return exact;
}

std::optional<BodyStream> StreamOf(const ExactPart& exact, double unit) {
  const auto stream_of = [&](std::vector<ProductTree::Piece> pieces) -> std::optional<BodyStream> {
    if (pieces.empty()) return {};
    return ToBodyStream(ProductTree(std::move(pieces)), unit);
  };
  std::optional<BodyStream> stream;
  if (exact.is_lost) return stream;
  if (!exact.has_other_lines && !exact.curves.empty()) {
    std::vector<ProductTree::Piece> all = exact.bodies;
    all.insert(all.end(), exact.curves.begin(), exact.curves.end());
    stream = stream_of(std::move(all));
  }
  return stream ? std::move(stream) : stream_of(exact.bodies);
}

// The bodies of a part as their modeller keeps them. Its version stands before them too.
std::string BodiesElement(std::string_view stream, int major) {
  constexpr std::string_view kVersion = "modeller version ";
  int version = 0;
  const size_t begin = std::min(stream.find(kVersion), stream.size() - kVersion.size()) + kVersion.size();
  std::from_chars(stream.data() + begin, stream.data() + stream.size(), version);
  const int32_t modeller[] = {version / 100000, version / 1000 % 100, version % 1000};
  Output content(major);
  if (major >= 10) content.U8(1), content.U8(0);
  else content.I32(major >= 9 ? 2 : 1);
  for (int i = 0; i < (major >= 9 ? 3 : 2); ++i) content.I32(modeller[i]);
  if (major >= 10) content.U8(0);
  content.I32(static_cast<int32_t>(stream.size()));
  content.Bytes(stream);
  Output element(major);
  PutElement(element, GuidOf(Type::XtBrep), kOtherObject, 0, content.bytes());
  if (major >= 9) PutEnd(element), PutNoProperties(element);
  return element.Take();
}

}  // namespace

std::vector<PartOutput::Node> PartOutput::Add(const PartDefinition& part, const Place& above) {
  const Place place = above.Below(part);
  if (file_.options.jt_content == JtContent::Meshes) return {AddNode(part, {place})};
  const ExactPart exact = ExactPartOf(part, place);
  const std::optional<BodyStream> stream = StreamOf(exact, file_.model_unit);
  if (!stream) {
    if (!exact.bodies.empty()) Report(Severity::Warning, "The file has only meshes of " + part.name());
    return {AddNode(part, {place})};
  }
  std::vector<Node> nodes = {AddNode(part, {place, Content::NoOtherSurfaces, &stream->faces})};
  file_.graph.AddProperty(nodes[0], kXtBodyKey,
                          file_.segments.AddPacked(kXtBody, BodiesElement(stream->bytes, file_.major)));
  file_.graph.AddProperty(nodes[0], kBodyKindKey, "XTBrep");
  file_.shows_anything = true;
  if (exact.has_other_surfaces) nodes.push_back(AddNode(part, {place, Content::OtherSurfaces}));
  return nodes;
}

PartOutput::Node PartOutput::AddNode(const PartDefinition& part, PartNode node) {
  node.mesh = file_.options.MeshAt(node.place.placement);
  std::vector<Node> items, levels;
  for (const auto& item : part.items)
    if (const std::optional<Node> added = AddItem(*item, node.place, node)) items.push_back(*added);
  if (!items.empty()) levels.push_back(file_.graph.AddGroup(items, {}));
  AddCoarserLevels(node.shown, levels);
  const Node made = file_.graph.AddPart(levels);
  file_.graph.AddProperty(made, kNameKey, FileOutput::NameOf(part.name(), false));
  file_.AddUnit(made);
  file_.AddAttributes(made, part.attributes());
  if (node.content != Content::OtherSurfaces) file_.AddNotes(made, annotations_.Of(part), part.views);
  return made;
}

std::optional<PartOutput::Node> PartOutput::AddItem(RepresentationItem& item, const Place& above, PartNode& part) {
  if (IsBreakRequested()) throw WriteFailure{};
  const Place place = above.Below(item);
  if (place.appearance.removed) return {};
  Matrix4x4 placement = file_.Scaled(place.Within(above, item));
  const bool is_hidden = !place.appearance.IsVisible();
  std::vector<Node> nodes;
  if (const auto* set = As<ItemSet>(&item)) {
    for (const auto& member : set->items())
      if (const std::optional<Node> node = AddItem(*member, place, part)) nodes.push_back(*node);
  } else if (std::optional<ShownItem> shown = Show(item, place, part)) {
    nodes = shown->shapes;
    placement = Moved(shown->origin) * placement;
    if (!is_hidden) part.shown.push_back(std::move(*shown));
  }
  if (nodes.empty()) return {};
  return AddGroup(item, nodes, LookOf(placement, is_hidden));
}

// Readers see one level of detail: each tells all of its items.
PartOutput::Node PartOutput::AddGroup(const RepresentationItem& item, const std::vector<Node>& nodes,
                                      const GraphOutput::Look& look) {
  const Node node = file_.graph.AddGroup(nodes, look);
  if (!item.name().empty()) file_.graph.AddProperty(node, kNameKey, item.name());
  file_.AddAttributes(node, item.attributes());
  file_.AddLayer(node, item);
  return node;
}

// Nothing for an item that this node doesn't show.
std::optional<PartOutput::ShownItem> PartOutput::Show(RepresentationItem& item, const Place& place, PartNode& part) {
  const Surfaces surfaces = SurfacesOf(item, place);
  if (part.content != Content::All && (part.content == Content::OtherSurfaces) != (surfaces == Surfaces::Others))
    return {};
  const bool is_exact = part.bodies && surfaces == Surfaces::Exact;
  if (is_exact && file_.options.jt_content == JtContent::Bodies) return {};
  ShownItem shown{&item, file_.Scaled(place.placement * part.place.placement.Inverse()), place.appearance};
  shown.appearance.show = true;  // a hidden one may be shown later
  const auto* const body = As<BrepModel>(&item);
  shown.may_shrink = body && body->brep;
  if (is_exact) shown.faces = &part.bodies->at(part.body_count++);
  ItemShapes shapes =
      ShapesOf(item, shown.appearance, part.mesh ? &*part.mesh : nullptr, file_.factor, materials_, scene_);
  SetShapes(shapes, 0, shown);
  return shown;
}

GraphOutput::Look PartOutput::LookOf(const Matrix4x4& placement, bool is_hidden) {
  GraphOutput::Look look{{}, is_hidden};
  if (placement != Matrix4x4()) look.attributes.push_back(file_.graph.AddTransform(placement));
  return look;
}

// For viewers that have much to show or little room. Only exact geometry can be meshed anew; what else there is looks
// the same at all levels, and so does what wouldn't become much simpler.
void PartOutput::AddCoarserLevels(std::vector<ShownItem>& items, std::vector<Node>& levels) {
  constexpr size_t kWorthwhile = 200;
  constexpr std::pair<double, double> kRatiosAndAngles[] = {{200, 50}, {40, 60}};
  size_t last_triangles = 0;
  for (const ShownItem& item : items) last_triangles += item.triangles;
  if (last_triangles < kWorthwhile) return;
  for (const auto& [ratio, angle] : kRatiosAndAngles) {
    MeshParameters mesh;
    mesh.chord_height_ratio = ratio, mesh.angle_tolerance = angle;
    std::vector<std::optional<ItemShapes>> coarse(items.size());
    size_t triangles = 0;
    for (size_t i = 0; i < items.size(); ++i) {
      ShownItem& item = items[i];
      if (item.may_shrink && item.triangles >= kWorthwhile) {
        coarse[i] = ShapesOf(*item.item, item.appearance, &mesh, file_.factor, materials_, scene_);
        item.may_shrink = !coarse[i]->shapes.empty() && coarse[i]->triangles < item.triangles;
        if (!item.may_shrink) coarse[i].reset();
      }
      triangles += coarse[i] ? coarse[i]->triangles : item.triangles;
    }
    if (2 * triangles > last_triangles) continue;
    last_triangles = triangles;
    std::vector<Node> nodes;
    for (size_t i = 0; i < items.size(); ++i) {
      if (coarse[i]) SetShapes(*coarse[i], levels.size(), items[i]);
      const GraphOutput::Look look = LookOf(Moved(items[i].origin) * items[i].placement, false);
      if (!items[i].shapes.empty()) nodes.push_back(AddGroup(*items[i].item, items[i].shapes, look));
    }
    levels.push_back(file_.graph.AddGroup(nodes, {}));
  }
}

void PartOutput::SetShapes(ItemShapes& shapes, size_t level, ShownItem& item) {
  item.shapes.clear();
  item.origin = shapes.origin, item.triangles = shapes.triangles;
  for (auto& [material, shape] : shapes.shapes) {
    for (MeshTriangle& triangle : shape.triangles)
      if (const auto face = static_cast<size_t>(triangle.face); item.faces && face < item.faces->size())
        triangle.face = static_cast<int32_t>((*item.faces)[face]);
    const ShapeSegment segment = SegmentOf(shape, file_.major);
    const Node node = file_.graph.AddShape(shape, segment, {AttributesOf(material), false});
    const auto type = static_cast<SegmentType>(kFirstDetail + level);
    file_.graph.AddProperty(node, kShapeKey, file_.segments.Add(type, segment.content));
    file_.shows_anything = true;
    item.shapes.push_back(node);
  }
}

const std::vector<int32_t>& PartOutput::AttributesOf(uint32_t material) {
  const auto [known, is_new] = attributes_.try_emplace(material);
  std::vector<int32_t>& attributes = known->second;
  if (!is_new || material == kNoIndex) return attributes;
  const SceneMaterial& from = scene_.materials[material];
  attributes.push_back(file_.graph.AddMaterial(from));
  if (!from.maps.empty() && !std::exchange(has_maps_, true))
    Report(Severity::Warning, "The file has no textures for anything but colours");
  if (from.picture == kNoIndex) return attributes;
  const std::optional<Pixels> pixels = Decode(scene_.pictures[from.picture].values);
  constexpr uint32_t kMostSide = 32767;
  if (pixels && std::max(pixels->width, pixels->height) <= kMostSide)
    attributes.push_back(file_.graph.AddTexture(from, *pixels));
  else Report(Severity::Warning, "A picture that can't be read is left out: " + scene_.pictures[from.picture].name);
  return attributes;
}

}  // namespace kvn::kernel::jt
