/*
 * Writes one part of a model into the graph and the segments of a JT file. Add lets PiecesOf split
 * the part, has AddPiece make a node of each piece, and joins the nodes into an assembly where one
 * can't stand for the part. Within a piece, AddItem walks the items, and Show makes their finest
 * shapes, from which AddCoarserLevels goes on. Numbers of items and faces are counted on the way,
 * so the order of pieces and items matters. Materials collect in one scene, and AttributesOf keeps
 * what it wrote for each.
 */
#include "kernel/formats/jt/part_output.h"

#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <charconv>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::jt {
namespace {

// The bodies of a part as their modeller keeps them. Its version stands before them too.
std::string BodiesElement(std::string_view stream, int major) {
  // The number after these words is split by its digits: 3401153 gives 34, 1 and 153. Without the
  // words, begin lands on the end of the stream, from_chars reads nothing, and all three stay 0.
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

// A body has its faces in an order of its own.
std::vector<uint32_t> ByPosition(const std::vector<uint32_t>& numbers_in_shape, const BrepData& body) {
  // MapShapes numbers distinct faces from 1 as it meets them, and numbers_in_shape follows that
  // order from 0. The result follows FacesOf instead. A face that isn't found has index 0 and
  // becomes kNoIndex, as does one beyond the list.
  TopTools_IndexedMapOfShape shapes;
  TopExp::MapShapes(ShapeOf(body), TopAbs_FACE, shapes);
  std::vector<uint32_t> numbers;
  for (const TopoDS_Face& face : FacesOf(body)) {
    const auto place = static_cast<size_t>(shapes.FindIndex(face));
    numbers.push_back(place > 0 && place <= numbers_in_shape.size() ? numbers_in_shape[place - 1] : kNoIndex);
  }
  return numbers;
}

}  // namespace

PartOutput::Node PartOutput::Add(const PartDefinition& part, const Place& above, const std::string& name) {
  const Place place = above.Below(part);
  const std::vector<PartPiece> pieces =
      PiecesOf(part, place, file_.model_unit, file_.options.jt_content != JtContent::Meshes);
  const std::string whole_name = FileOutput::NameOf(part.name().empty() ? name : part.name(), false);
  std::vector<Node> nodes;
  // Totals of the pieces done so far: after a first piece of 12 exact faces, the faces of the
  // second count from 12.
  uint32_t faces = 0, edges = 0;
  for (const PartPiece& piece : pieces) {
    PieceNode node{part, piece, place, faces, edges};
    nodes.push_back(AddPiece(node));
    file_.graph.AddProperty(nodes.back(), kNameKey, whole_name);
    file_.AddUnit(nodes.back());
    faces += piece.stream ? piece.stream->face_count : node.faces;
    edges += piece.stream ? piece.stream->edge_count : 0;
    // The content of the piece is shifted by minus this origin, and the instance puts it back.
    // Name and unit stay on the node below the instance.
    if (piece.origin != Vec3())
      nodes.back() = file_.graph.AddInstance(nodes.back(), Moved(piece.origin * file_.factor), {});
  }
  // A single piece at the origin is the part itself. Otherwise the assembly stands for it and
  // needs a name and a unit too, since those above went to the pieces.
  Node whole = nodes[0];
  if (nodes.size() > 1 || pieces[0].origin != Vec3()) {
    whole = file_.graph.AddAssembly(nodes);
    file_.graph.AddProperty(whole, kPiecesKey, static_cast<int32_t>(nodes.size()));
    file_.graph.AddProperty(whole, kNameKey, whole_name);
    file_.AddUnit(whole);
  }
  file_.AddAttributes(whole, part.attributes());
  NotesToWrite notes{annotations_.Of(part), part.views};
  // Takes the placement of the part off again, as the notes hang on the node of the part and not
  // on the model.
  const Matrix4x4 to_part = place.placement.Inverse();
  ForEachItem(part, place, [&](const RepresentationItem& item, const Place& at) {
    const auto* const system = As<CoordinateSystem>(&item);
    if (!system || at.appearance.removed) return;
    notes.systems.emplace_back(system, at.placement * to_part);
  });
  file_.AddNotes(whole, notes, NoteTargets(file_.pieces, part));
  return whole;
}

// Show counts these bodies, so the number is complete once the last part was added.
void PartOutput::ReportLosses() const {
  if (untold_)
    Report(Severity::Warning,
           "Bodies whose attributes are left out, since these stand on meshes: " + std::to_string(untold_));
}

PartOutput::Node PartOutput::AddPiece(PieceNode& node) {
  const PartPiece& piece = node.piece;
  // From the number of an item in the part to its position in the piece. Show finds out by it
  // whether the item belongs here and whether the stream has it.
  for (size_t i = 0; i < piece.items.size(); ++i) node.positions.emplace(piece.items[i], i);
  node.mesh = file_.options.MeshAt(node.place.placement);
  std::vector<Node> items, levels;
  for (const auto& item : node.part.items)
    if (const std::optional<Node> added = AddItem(*item, node.place, node)) items.push_back(*added);
  // Items are placed within the part, so their groups are shifted back: for an origin of 1000 and
  // a factor of 1 they stand at -1000, and the instance made in Add at +1000.
  const GraphOutput::Look look = LookOf(Moved(piece.origin * -file_.factor), false);
  if (!items.empty()) levels.push_back(file_.graph.AddGroup(items, look));
  AddCoarserLevels(node.shown, look, levels);
  const Node made = file_.graph.AddPart(levels);
  if (!piece.stream) return made;
  file_.graph.AddProperty(made, kXtBodyKey,
                          file_.segments.AddPacked(kXtBody, BodiesElement(piece.stream->bytes, file_.major)));
  file_.graph.AddProperty(made, kBodyKindKey, "XTBrep");
  file_.shows_anything = true;
  return made;
}

// Sets become groups of groups, and other items go through Show. An item without shapes gives
// nothing, so a set of such items vanishes as well.
std::optional<PartOutput::Node> PartOutput::AddItem(RepresentationItem& item, const Place& above, PieceNode& part) {
  if (IsBreakRequested()) throw WriteFailure{};
  const Place place = above.Below(item);
  // Relative to the set above, whose group brings its own placement. The one that Show stores
  // counts from the part, because coarser levels have no groups for sets.
  Matrix4x4 placement = file_.Scaled(place.Within(above, item));
  const bool is_hidden = !place.appearance.IsVisible();
  std::vector<Node> nodes;
  if (const auto* set = As<ItemSet>(&item)) {
    for (const auto& member : set->items())
      if (const std::optional<Node> node = AddItem(*member, place, part)) nodes.push_back(*node);
  } else if (std::optional<ShownItem> shown = Show(item, place, part)) {
    nodes = shown->shapes;
    // The points count from the origin of the shapes, so this shift comes first and the placement
    // after it.
    placement = Moved(shown->origin) * placement;
    shown->is_hidden = is_hidden;
    part.shown.push_back(std::move(*shown));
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

// Nothing for an item that this piece hasn't got, or has without a mesh.
std::optional<PartOutput::ShownItem> PartOutput::Show(RepresentationItem& item, const Place& place, PieceNode& part) {
  // The number goes up for each item, also for one that is removed or stands in another piece.
  // Otherwise all later items would be taken for their neighbours.
  const auto position = part.positions.find(part.number++);
  if (position == part.positions.end() || place.appearance.removed) return {};
  const auto* const body = As<BrepModel>(&item);
  // PiecesOf puts the bodies of the stream in front, so a position below body_count is also the
  // index into the lists of the stream.
  const bool is_exact = part.piece.stream && position->second < part.piece.body_count;
  ShownItem shown{&item, file_.Scaled(place.placement * part.place.placement.Inverse()), place.appearance};
  shown.appearance.show = true;  // a hidden one may be shown later
  shown.may_shrink = body && body->brep;
  if (is_exact) {
    // From numbers within the piece to numbers within the part, with kNoIndex left alone: after 12
    // others, 0 and 2 become 12 and 14.
    const auto counted = [](std::vector<uint32_t> numbers, uint32_t before) {
      for (uint32_t& number : numbers) number += number == kNoIndex ? 0 : before;
      return numbers;
    };
    const BodyStream& stream = *part.piece.stream;
    shown.faces = ByPosition(stream.faces[position->second], *body->brep);
    // This comes before the return below, so that bodies without meshes are known to the notes
    // too.
    file_.pieces.AddBody(part.part, *body->brep, counted(shown.faces, part.faces_before),
                         counted(stream.edges[position->second], part.edges_before));
    if (file_.options.jt_content == JtContent::Bodies) {
      untold_ += !item.attributes().empty();
      return {};
    }
  }
  ItemShapes shapes =
      ShapesOf(item, shown.appearance, part.mesh ? &*part.mesh : nullptr, file_.factor, materials_, scene_);
  if (!is_exact && file_.major >= 9) {  // before, meshes have no numbers
    // Here the number counts through the whole part, while first_face counts within the piece.
    // Both need part.faces as it was before this item.
    file_.pieces.AddMesh(part.part, item, part.faces_before + part.faces);
    shown.first_face = part.faces, part.faces += shapes.faces;
  }
  SetShapes(shapes, 0, shown);
  return shown;
}

GraphOutput::Look PartOutput::LookOf(const Matrix4x4& placement, bool is_hidden) {
  GraphOutput::Look look{{}, is_hidden};
  if (placement != Matrix4x4()) look.attributes.push_back(file_.graph.AddTransform(placement));
  return look;
}

// Only exact geometry can be meshed anew; what else there is looks the same at all levels.
PartOutput::Level PartOutput::MeshAnew(std::vector<ShownItem>& items, double ratio, double angle) {
  MeshParameters mesh;
  mesh.chord_height_ratio = ratio, mesh.angle_tolerance = angle;
  Level level{std::vector<std::optional<ItemShapes>>(items.size())};
  for (size_t i = 0; i < items.size(); ++i) {
    ShownItem& item = items[i];
    std::optional<ItemShapes>& coarse = level.items[i];
    // Small items, and those that didn't shrink at an earlier try, keep what they have and count
    // with it.
    if (item.may_shrink && item.triangles >= kWorthwhile) {
      coarse = ShapesOf(*item.item, item.appearance, &mesh, file_.factor, materials_, scene_);
      // A mesh that is empty or no smaller is dropped, and its item isn't tried again. So the
      // coarsest level has to be meshed first: an item that fails there is left out of the medium
      // one.
      item.may_shrink = !coarse->shapes.empty() && coarse->triangles < item.triangles;
      if (!item.may_shrink) coarse.reset();
    }
    level.triangles += coarse ? coarse->triangles : item.triangles;
  }
  return level;
}

// For viewers that have much to show or little room: levels with less than half the triangles of the one before.
void PartOutput::AddCoarserLevels(std::vector<ShownItem>& items, const GraphOutput::Look& all,
                                  std::vector<Node>& levels) {
  size_t triangles = 0;
  for (const ShownItem& item : items) triangles += item.triangles;
  if (triangles < kWorthwhile) return;
  // Both levels are meshed before SetShapes changes an item, so both are measured against the
  // finest.
  Level coarsest = MeshAnew(items, 40, 60);
  if (2 * coarsest.triangles > triangles) return;  // then none between is worthwhile either
  Level medium = MeshAnew(items, 200, 50);
  for (Level* const level : {&medium, &coarsest}) {
    // From 1000 triangles, a medium level of 450 is kept, as 900 is not above 1000. A coarsest one
    // of 240 is then left out, since 480 is above 450.
    if (2 * level->triangles > triangles) continue;
    triangles = level->triangles;
    std::vector<Node> nodes;
    for (size_t i = 0; i < items.size(); ++i) {
      ShownItem& item = items[i];
      // The count of levels so far numbers this one without a gap, even if the medium one was left
      // out. An item without a new mesh keeps its shape nodes, which then stand in this level as
      // well.
      if (level->items[i]) SetShapes(*level->items[i], levels.size(), item);
      if (item.shapes.empty()) continue;
      nodes.push_back(AddGroup(*item.item, item.shapes, LookOf(Moved(item.origin) * item.placement, item.is_hidden)));
    }
    levels.push_back(file_.graph.AddGroup(nodes, all));
  }
}

void PartOutput::SetShapes(ItemShapes& shapes, size_t level, ShownItem& item) {
  item.shapes.clear();
  item.origin = shapes.origin, item.triangles = shapes.triangles;
  for (auto& [material, shape] : shapes.shapes) {
    // Faces need their final numbers before SegmentOf packs the shape. Without a list they are
    // shifted, so 2 becomes 7 if first_face is 5. With one they are looked up, and a number beyond
    // its end stays as it is.
    for (MeshTriangle& triangle : shape.triangles)
      if (const auto face = static_cast<size_t>(triangle.face); item.faces.empty()) triangle.face += item.first_face;
      else if (face < item.faces.size()) triangle.face = static_cast<int32_t>(item.faces[face]);
    const ShapeSegment segment = SegmentOf(shape, file_.major);
    const Node node = file_.graph.AddShape(shape, segment, {AttributesOf(material), false});
    const auto type = static_cast<SegmentType>(kFirstDetail + level);
    file_.graph.AddProperty(node, kShapeKey, file_.segments.Add(type, segment.content));
    file_.shows_anything = true;
    item.shapes.push_back(node);
  }
}

const std::vector<int32_t>& PartOutput::AttributesOf(uint32_t material) {
  // A material seen before returns at once, so a picture that fails is reported once for each
  // material. For kNoIndex the list stays empty. The reference stays valid while the map grows.
  const auto [known, is_new] = attributes_.try_emplace(material);
  std::vector<int32_t>& attributes = known->second;
  if (!is_new || material == kNoIndex) return attributes;
  const SceneMaterial& from = scene_.materials[material];
  attributes.push_back(file_.graph.AddMaterial(from));
  // The exchange runs only if there are maps, and lets a single warning through.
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
