// From a 3dm file to a model: a part with all that stands alone, and a component for each use of a definition.
#include <algorithm>
#include <numeric>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/rhino/annotations.h"
#include "kernel/formats/rhino/extrusion.h"
#include "kernel/formats/rhino/hatches.h"
#include "kernel/formats/rhino/looks.h"
#include "kernel/formats/rhino/mesh.h"
#include "kernel/formats/rhino/rhino.h"
#include "kernel/formats/rhino/subdivision.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace rhino {
namespace {

constexpr Id kBrep = "60B5DBC5-E660-11d3-BFE4-0010830122F0"_id, kPoint = "C3101A1D-F157-11d3-BFE7-0010830122F0"_id,
             kPoints = "2488F347-F8FA-11d3-BFEC-0010830122F0"_id, kUse = "F9CFB638-B9D4-4340-87E3-C56E7865D96A"_id;

// Indexes the file's objects and definitions by id, then walks them to fill a tree of occurrences.
// The maps hold bare pointers into file.objects and file.definitions, so neither list may grow or
// move while the builder lives. Build moves views and lights out of the file, so it's meant for
// one run; ReportLosses belongs after it, as the counts are gathered on the way.
class ModelBuilder {
 public:
  ModelBuilder(const Source& source, const LoadOptions& options, File& file)
      : options_(options), corners_(source.budget().corners), file_(file), looks_(file, source, options) {
    // Of several objects with one id, try_emplace keeps the first; members of definitions are
    // looked up here and so find that one.
    for (const Object& object : file.objects) objects_.try_emplace(object.attributes.id, &object);
    for (const Definition& definition : file.definitions) definitions_.try_emplace(definition.id, &definition);
  }

  void Build(ProductOccurrence& root, ProgressScope& progress) {
    // The total counts the objects of definitions too, though only those outside of them step, so
    // the steps can't pass it. At least 1 keeps the range from being empty.
    ProgressScope reading(progress, 80, std::max(static_cast<int32_t>(file_.objects.size()), 1));
    std::vector<const Object*> shown;
    // What belongs to a definition shows only through its uses, so it's kept out of the root here.
    for (const Object& object : file_.objects)
      if (!object.attributes.is_in_definition) shown.push_back(&object);
    Fill(root, shown, &reading);
    root.layers = looks_.layers;
    for (const auto& [name, text] : file_.texts) root.AddAttribute(name, text);
    root.views = std::move(file_.views);
    // Leaves early without lights: anything added below this line would be skipped for such files.
    if (file_.lights.empty()) return;
    auto display = Make<SceneDisplayParameters>();
    display->is_active = true, display->lights = std::move(file_.lights);
    root.scene_display_parameters.push_back(std::move(display));
  }

  void ReportLosses() const {
    file_.losses.ReportAs("Entities and faces");
    if (replaced_) Report(Severity::Warning, "Faces that are there as triangles only: " + std::to_string(replaced_));
    std::string list;
    // Counts of 2 cages and 1 clipping planes, in that order, give "Left out: 2 cages, 1 clipping
    // planes".
    for (const auto& [kind, count] : file_.left_out)
      list += (list.empty() ? "" : ", ") + std::to_string(count) + ' ' + kind;
    if (!list.empty()) Report(Severity::Warning, "Left out: " + list);
  }

 private:
  // Serves the root and the definitions alike: uses become children of the node, and the rest
  // gathers in one part. This recurses by way of AddUse and ComponentOf. Progress is null for
  // components, whose members aren't steps of their own.
  void Fill(ProductOccurrence& node, const std::vector<const Object*>& objects, ProgressScope* progress) {
    auto part = Make<PartDefinition>();
    for (const Object* const object : objects) {
      if (IsBreakRequested()) throw ReadFailure{};
      if (progress) progress->Step();
      const Attributes& attributes = object->attributes;
      // Comes before the test for hidden ones, so a hidden entity on a layout is counted as left
      // out too.
      if (attributes.is_on_paper) {
        ++file_.left_out["entities on layouts"];
        continue;
      }
      // Hidden objects that nobody asked for are no loss, so they aren't counted.
      if (!options_.read_hidden && looks_.IsHidden(attributes)) continue;
      file_.losses.Try([&] {
        if (object->record.kind == kUse) AddUse(*object, node);
        else AddItems(*object, *part);
      });
    }
    part->needs_box = true;
    part->set_name(node.name());
    // A node with nothing but uses gets no part; ReadRhino relies on that when it asks whether the
    // root is empty.
    if (!part->items.empty() || !part->annotations.empty()) node.part = part;
  }

  // --- components

  void AddUse(const Object& object, ProductOccurrence& node) {
    // Reading moves the chunk on, and several definitions may have this object, so it works on a
    // copy.
    Chunk data = object.record.data;
    data.ReadVersion();
    const auto definition = definitions_.find(data.Identifier());
    if (definition == definitions_.end()) throw Unreadable{"a use of what isn't there"};
    const auto numbers = data.List<double>(16);
    Matrix4x4 matrix;
    // The file lists the matrix row by row, m holds it column by column: numbers[3], the last of
    // the first row, goes to m[12].
    for (int row = 0; row < 4; ++row)
      for (int column = 0; column < 4; ++column) matrix.m[4 * column + row] = numbers[4 * row + column];
    // A definition that names a file counts as elsewhere only when it has no members; with
    // members, these are used.
    const bool is_elsewhere = definition->second->members.empty() && !definition->second->file.empty();
    ProductOccurrence* const shown = is_elsewhere ? nullptr : ComponentOf(*definition->second);
    // Null here means that the definition is used within itself. The use is dropped without a
    // count, as it would never end.
    if (!shown && !is_elsewhere) return;
    auto use = Make<ProductOccurrence>();
    const std::string& name = object.attributes.name;
    use->set_name(name.empty() ? definition->second->name : name);
    if (!matrix.IsIdentity()) use->location.Reset(MakeTransformation(matrix).Release());
    Note(object.attributes, *use);
    // When no member takes a look from its parent, the use's own look has nothing to act on, and
    // only its being hidden matters. That case comes up only with read_hidden, since Fill passes
    // over hidden objects otherwise.
    if (TakesLooks(*definition->second)) looks_.Apply(object.attributes, Looks::Surface, *use);
    else if (looks_.IsHidden(object.attributes)) SetShow(*use, false);
    if (is_elsewhere) {
      use->flags |= ProductExternalReference;
      use->EditInformation().original_file = definition->second->file;
    } else if (!use->SetPrototype(shown)) {
      return;
    }
    node.AddChild(use.get());
  }

  // Whether it has members that look as each use of the whole does.
  bool TakesLooks(const Definition& definition) const {
    // Asks the direct members only, not those of definitions they use in turn. Ids without an
    // object don't count, and a definition without members gives false.
    return std::ranges::any_of(definition.members, [&](const Id& member) {
      const auto object = objects_.find(member);
      if (object == objects_.end()) return false;
      const Attributes& attributes = object->second->attributes;
      return attributes.color_source == FromParent || attributes.material_source == FromParent;
    });
  }

  // Null within itself.
  ProductOccurrence* ComponentOf(const Definition& definition) {
    // The new entry holds null until the component is done, which marks it as in work. If A uses B
    // and B uses A, asking for A builds B, which asks for A again and gets null. Later uses get
    // the finished component, so each definition is filled once.
    const auto [entry, is_new] = components_.try_emplace(&definition);
    if (!is_new) return entry->second.get();
    // Counts definitions nested in one another, not uses side by side, as the count goes down
    // again after Fill.
    if (IsTooDeep(++depth_)) throw ReadFailure{ReadStatus::TooBig};
    auto component = Make<ProductOccurrence>();
    component->set_name(definition.name);
    if (!definition.description.empty()) component->AddAttribute("Description", definition.description);
    std::vector<const Object*> members;
    // Ids without an object are passed over.
    for (const Id& member : definition.members)
      if (const auto object = objects_.find(member); object != objects_.end()) members.push_back(object->second);
    Fill(*component, members, nullptr);
    --depth_;
    // Replaces the null that marked it as in work. The map keeps a reference, so the bare pointer
    // stays good as long as the builder does.
    return (components_[&definition] = component).get();
  }

  // --- items

  void Note(const Attributes& attributes, Entity& entity) const {
    // Texts become attributes one by one, while the names of groups go together into a single
    // "Groups" attribute. Group numbers that the file doesn't name are skipped, and without names
    // there's no attribute.
    for (const auto& [name, text] : attributes.texts) entity.AddAttribute(name, text);
    if (attributes.groups.empty()) return;
    Attribute groups{Title("Groups")};
    for (const int index : attributes.groups)
      if (const auto group = file_.groups.find(index); group != file_.groups.end())
        groups.values.push_back({{}, group->second});
    if (!groups.values.empty()) entity.EditAttributes().push_back(Make<Attribute>(groups));
  }

  void AddItems(const Object& object, PartDefinition& part) {
    // One object may give several items. Those from this index on are new and share its name, id,
    // texts and look; annotations lie in another list, so AddMarkup sees to them itself.
    const size_t before = part.items.size();
    const Looks::Kind kind = AddShape(object, part);
    for (size_t i = before; i < part.items.size(); ++i) {
      RepresentationItem& item = *part.items[i];
      if (!object.attributes.name.empty()) item.set_name(object.attributes.name);
      item.set_persistent_id_text(TextOf(object.attributes.id));
      Note(object.attributes, item);
      looks_.Apply(object.attributes, kind, item);
    }
  }

  // Tells what of its look it can show.
  Looks::Kind AddShape(const Object& object, PartDefinition& part) {
    Record record = object.record;  // several definitions may have it
    const Id kind = record.kind;
    if (kind == kBrep) return AddBody(ReadBrep(record.data), part);
    if (kind == kExtrusion) return AddBody(ReadExtrusion(record.data), part);
    // A surface that stands alone is wrapped as a body of its own, so it takes the same way as the
    // others.
    if (IsSurface(kind)) return AddBody(BrepOf(ReadSurface(record)), part);
    if (kind == kMesh) return AddMesh(object.attributes, ReadMesh(record), part);
    if (kind == kSubdivisionSurface) return AddMesh(object.attributes, ReadSubdivisionSurface(record.data), part);
    if (IsCurve(kind)) AddCurve(ReadCurve(record), part);
    else if (kind == kPoint || kind == kPoints) AddPoints(record, part);
    else if (kind == kHatch) AddHatch(record.data, file_, InkOf(object), *options_.mesh, part, corners_);
    else if (IsAnnotation(kind)) AddMarkup(object.attributes, ToMarkup(record, file_, InkOf(object)), part);
    else if (kind) ++file_.left_out[NameOf(kind)];
    return Looks::Line;
  }

  static const char* NameOf(Id kind) {
    static constexpr std::pair<Id, const char*> kNames[] = {
        {"DBC5A584-CE3F-4170-98A8-497069CA5C36"_id, "clipping planes"},
        {"06936AFB-3D3C-41ac-BF70-C9319FA480A1"_id, "cages"},
        {"D379E6D8-7C31-4407-A913-E3B7040D034A"_id, "cages"}};
    const auto name = std::ranges::find(kNames, kind, &std::pair<Id, const char*>::first);
    return name == std::end(kNames) ? "entities of unknown kinds" : name->second;
  }

  // Gives the index of the colour in the shared tables, for markups and hatches that keep their
  // ink as a number. Without a colour it's that of a default Color.
  uint32_t InkOf(const Object& object) const {
    return Tables().AddColor(looks_.ColorOf(object.attributes).value_or(Color()));
  }

  // The look goes on the markup, but id and texts go on the annotation around it. Apply has to
  // come before the markup is moved. A null markup adds nothing.
  void AddMarkup(const Attributes& attributes, Ref<Markup> markup, PartDefinition& part) const {
    if (!markup) return;
    auto annotation = Make<AnnotationItem>();
    looks_.Apply(attributes, Looks::Line, *markup);
    annotation->set_persistent_id_text(TextOf(attributes.id));
    Note(attributes, *annotation);
    annotation->markup = std::move(markup);
    part.annotations.push_back(annotation);
  }

  static void AddPoints(Record& record, PartDefinition& part) {
    Chunk& data = record.data;
    const Version version = data.ReadVersion();
    SceneBody body;
    SceneMesh& cloud = body.meshes.emplace_back();
    cloud.kind = SceneMesh::Points;
    // A single point has no count in front, a cloud has: 5 points are read as 15 numbers.
    cloud.points = data.List<double>(3 * (record.kind == kPoint ? 1 : data.Count(3 * sizeof(double))));
    cloud.indexes.resize(cloud.VertexCount());
    std::iota(cloud.indexes.begin(), cloud.indexes.end(), 0);
    // Only clouds have these additions, whatever the version of a single point says.
    if (record.kind == kPoints && version.minor >= 1) {
      data.Pass(16 * sizeof(double) + 6 * sizeof(double) + 4);  // a plane and a box around them
      data.List<Vec3>();                                        // directions
      cloud.colors = data.List<uint8_t>(4 * data.Count(4));
      // The fourth byte of each colour is overwritten, whatever the file has there.
      for (size_t i = 3; i < cloud.colors.size(); i += 4) cloud.colors[i] = 255;
    }
    for (Ref<RepresentationItem>& item : ItemsOf(body, {})) part.items.push_back(std::move(item));
  }

  static void AddCurve(const Pieces& pieces, PartDefinition& part) {
    const Ref<Curve> curve = ToModel(pieces);
    if (!curve) throw Unreadable{"a curve without length"};
    auto body = Make<SingleWireBody>();
    body->wire_edge = Make<WireEdge>(curve.get());
    part.items.push_back(Make<CurveItem>(body));
  }

  // The texture is placed before the mesh is moved into the body, as it's empty after that.
  Looks::Kind AddMesh(const Attributes& attributes, SceneMesh mesh, PartDefinition& part) {
    looks_.PlaceTexture(attributes, mesh);
    SceneBody body;
    body.meshes.push_back(std::move(mesh));
    for (Ref<RepresentationItem>& item : ItemsOf(body, {})) part.items.push_back(std::move(item));
    return Looks::Mesh;
  }

  Looks::Kind AddBody(const Brep& brep, PartDefinition& part) {
    // The tolerance has a floor: 0 in the file becomes 1e-6, while 0.01 stays.
    const BodyShape body = ShapeOf(brep, std::max(file_.tolerance, 1e-6));
    ShapeNotes notes;
    notes.single_bodies.insert(ShapeNotes::KeyOf(body.shape));
    for (const auto& [face, color] : body.colors) notes.looks[ShapeNotes::KeyOf(face)].color = color;
    notes.has_face_looks = !body.colors.empty();
    // The member of the same name would hide the free function, hence the qualified call.
    kernel::AddItems(body.shape, notes, part);
    if (!body.lost.empty()) AddTriangles(brep, body, part);
    return Looks::Surface;
  }

  // The file has triangles of its own for most faces. They stand in for those that can't be built.
  void AddTriangles(const Brep& brep, const BodyShape& body, PartDefinition& part) {
    size_t replaced = 0;
    if (brep.meshes) try {
        SceneBody triangles;
        Chunk meshes = *brep.meshes;
        // Each face has a flag, and a mesh follows only where it's set. The record is read even
        // for faces that were built, since the next flag lies behind it.
        for (size_t face = 0; face < brep.faces.size(); ++face) {
          if (!meshes.Flag()) continue;
          Record record = ReadRecord(meshes);
          // Needs body.lost in ascending order.
          if (!std::ranges::binary_search(body.lost, face)) continue;
          triangles.meshes.push_back(ReadMesh(record));
          ++replaced;
        }
        for (Ref<RepresentationItem>& item : ItemsOf(triangles, {})) part.items.push_back(std::move(item));
      } catch (const Unreadable&) {
        // Items are made only after the loop, so damage halfway leaves no triangles, and each lost
        // face counts as a loss.
        replaced = 0;
      }
    replaced_ += replaced;
    // With 5 lost faces and 3 replaced, 3 go to replaced_ and 2 to the losses.
    for (size_t i = replaced; i < body.lost.size(); ++i) file_.losses.Add(body.why);
  }

  const LoadOptions& options_;
  Quota& corners_;
  File& file_;
  Looks looks_;
  std::map<Id, const Object*> objects_;
  std::map<Id, const Definition*> definitions_;
  // Null while a component is in work, see ComponentOf.
  std::map<const Definition*, Ref<ProductOccurrence>> components_;
  int depth_ = 0;
  size_t replaced_ = 0;
};

}  // namespace
}  // namespace rhino

void ReadRhino(const Source& source, const LoadOptions& options, ModelFile& model) {
  const OcctMessages messages;
  ProgressScope progress("Reading Rhino file", 100);
  rhino::File file(source);
  if (progress.Step(10)) throw ReadFailure{};
  // A unit of 0 or less counts as none; then the option is taken, or 1 without it, and
  // unit_from_cad tells that the file didn't give it.
  model.unit = file.unit > 0 ? file.unit : options.default_unit.value_or(1);
  model.unit_from_cad = file.unit > 0;
  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  rhino::ModelBuilder builder(source, options, file);
  builder.Build(*root, progress);
  builder.ReportLosses();
  const bool is_whole = !file.losses.count() && file.left_out.empty();
  // A file that is simply empty gives an empty root. It fails only if something was lost or left
  // out and nothing else came through, which is known only after Build; the warnings are out by
  // then.
  if (!is_whole && !root->part && root->children().empty()) throw ReadFailure{};
  model.roots.push_back(std::move(root));
}

}  // namespace kvn::kernel
