// From a model to the segments of a file.

#include <charconv>
#include <chrono>
#include <functional>
#include <set>
#include <unordered_map>

#include "base/packing.h"
#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/jt/graph_output.h"
#include "kernel/formats/jt/item_shapes.h"
#include "kernel/formats/jt/jt.h"
#include "kernel/formats/jt/notes_output.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/formats/scene/output.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/product_tree.h"
#include "kernel/formats/write.h"
#include "kernel/model/held_annotations.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/scene_size.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace jt {
namespace {

using Node = GraphOutput::Node;

constexpr std::pair<double, const char*> kUnits[] = {{0.001, "Micrometers"}, {0.0254, "Mils"},  {1, "Millimeters"},
                                                     {10, "Centimeters"},    {25.4, "Inches"},  {100, "Decimeters"},
                                                     {304.8, "Feet"},        {914.4, "Yards"},  {1000, "Meters"},
                                                     {1e6, "Kilometers"},    {1609344, "Miles"}};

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

// The segments of a file, behind a list that tells where they are.
class Segments {
 public:
  explicit Segments(int major) : major_(major), list_(major) {}

  // Equal contents stand in the file once.
  GraphOutput::Segment Add(SegmentType type, std::string_view content) {
    Guid name = SegmentName(content, type);
    GraphOutput::Segment segment{{}, type};
    std::memcpy(segment.name.data(), &name, sizeof name);
    if (known_.insert(segment).second) Put(name, type, content);
    return segment;
  }

  // The elements of most segments are packed together.
  GraphOutput::Segment AddPacked(SegmentType type, std::string_view elements) {
    constexpr uint8_t kZlib = 2, kXz = 3;
    const std::string packed = major_ >= 10 ? PackXz(elements) : PackZlib(elements);
    const uint8_t packing = major_ >= 10 ? kXz : kZlib;
    Output out(major_);
    out.I32(packing);
    out.I32(static_cast<int32_t>(packed.size() + 1));
    out.U8(packing);
    out.Bytes(packed);
    return Add(type, out.bytes());
  }

  void Write(OutputFile& file, std::string_view version, const GraphOutput::Segment& graph) {
    constexpr size_t kTextSize = 75;
    std::string text = "Version " + std::string(version) + " JT";
    text.resize(kTextSize, ' ');
    Output out(major_);
    out.Bytes(text + " \n\r\n ");  // these tell whether somebody took the file for a text
    out.U8(0);                     // low bytes first
    out.I32(0);
    const size_t start = out.size() + AddressSize() + sizeof(Guid);
    PutAddress(out, start);
    for (const uint32_t word : graph.name) out.U32(word);
    out.I32(static_cast<int32_t>(known_.size()));
    const size_t first = start + sizeof(int32_t) + known_.size() * (sizeof(Guid) + AddressSize() + 8);
    if (major_ < 10 && first + size_ > std::numeric_limits<int32_t>::max()) {
      Report(Severity::Error, "The file would be larger than its version of the format can be");
      throw WriteFailure{};
    }
    for (const Entry& entry : entries_) {
      out.Put(entry.name);
      PutAddress(out, first + entry.start);
      out.U32(entry.size);
      out.U32(uint32_t{entry.type} << 24);
    }
    if (!file.Write(out.bytes())) throw WriteFailure{};
    for (const std::string& segment : segments_)
      if (!file.Write(segment)) throw WriteFailure{};
  }

 private:
  struct Entry {
    Guid name;
    SegmentType type;
    size_t start;
    uint32_t size;
  };

  size_t AddressSize() const { return major_ >= 10 ? 8 : 4; }
  void PutAddress(Output& out, size_t address) const {
    if (major_ >= 10) out.U64(address);
    else out.U32(static_cast<uint32_t>(address));
  }

  void Put(const Guid& name, SegmentType type, std::string_view content) {
    constexpr size_t kHeadSize = 24;
    const size_t size = kHeadSize + content.size();
    if (size > std::numeric_limits<int32_t>::max()) throw WriteFailure{};
    Output out(major_);
    out.Put(name);
    out.I32(type), out.I32(static_cast<int32_t>(size));
    out.Bytes(content);
    entries_.push_back({name, type, size_, static_cast<uint32_t>(size)});
    segments_.push_back(out.Take());
    size_ += size;
  }

  const int major_;
  Output list_;
  std::set<GraphOutput::Segment> known_;
  std::vector<Entry> entries_;
  std::vector<std::string> segments_;
  size_t size_ = 0;
};

class FileWriter {
 public:
  FileWriter(const ModelFile& model, const WriteOptions& options)
      : model_(model),
        options_(options),
        major_(options.jt_version == JtVersion::V8_1   ? 8
               : options.jt_version == JtVersion::V9_5 ? 9
                                                       : 10),
        unit_(UnitToWrite(UnitOf(model, options))),
        factor_(model.unit / unit_->first),
        progress_("Writing JT file", static_cast<int32_t>(NodeCountOf(model).value_or(0))),
        annotations_(model),
        materials_(scene_),
        graph_(major_),
        segments_(major_) {}

  void Write(OutputFiles& files) {
    const auto [folder, stem, extension] = SplitPath(files.path());
    std::string title = model_.name().empty() ? stem : model_.name();
    std::vector<Node> roots;
    const Definition* single = nullptr;
    if (model_.roots.size() == 1) {
      const ProductOccurrence& root = *model_.roots[0];
      title = root.ShownName();
      const Place place = Place().Below(root);
      if (place.placement == Matrix4x4() && place.appearance.IsVisible()) {
        single = &DefinitionOf(root, place);
        AddFacts(single->node, root);
      }
    }
    if (!single)
      for (const auto& root : model_.roots)
        if (const std::optional<Node> node = AddOccurrence(*root, Place())) roots.push_back(*node);
    const Node whole = single ? single->node : graph_.AddAssembly(roots);
    if (!single) graph_.AddProperty(whole, kUnitsKey, unit_->second);
    // The file has the name of what is the whole of it. Readers take another one for another level.
    graph_.RemoveProperty(whole, kNameKey);
    if (roots.size() == 1) graph_.RemoveProperty(roots[0], kNameKey);
    RequireShown(has_shapes_);
    const GraphOutput::Segment graph = segments_.AddPacked(
        kSceneGraph, graph_.Finish(stem + extension, whole, NameOf(title, !single || single->is_assembly)));
    constexpr const char* kVersions[] = {"8.1", "9.5", "10.0"};
    segments_.Write(files.main(), kVersions[static_cast<int>(options_.jt_version)], graph);
  }

 private:
  static const std::pair<double, const char*>* UnitToWrite(double unit) {
    const auto* const found =
        std::ranges::find_if(kUnits, [&](const auto& known) { return std::abs(known.first / unit - 1) < 1e-6; });
    return found == std::end(kUnits) ? &kUnits[2] : found;
  }

  // Readers look for the kind, a version and a number behind the name.
  static std::string NameOf(const std::string& name, bool is_assembly) {
    return name + (is_assembly ? ".asm;0;0:" : ".part;0;0:");
  }

  Matrix4x4 Scaled(Matrix4x4 placement) const {
    for (int i = 12; i < 15; ++i) placement.m[i] *= factor_;
    return placement;
  }

  // --- occurrences: what they show stands in the file once, wherever it looks the same

  struct Definition {
    const PartDefinition* part;
    std::vector<ProductOccurrence*> components;
    Place place;
    Node node;
    bool is_assembly;
  };

  std::optional<Node> AddOccurrence(const ProductOccurrence& occurrence, const Place& above) {
    if (progress_.Step()) throw WriteFailure{};
    const Place place = above.Below(occurrence);
    if (place.appearance.removed) return {};
    const Definition& definition = DefinitionOf(occurrence, place);
    const Node node = graph_.AddInstance(definition.node, Scaled(place.Within(above, occurrence)),
                                         {{}, !place.appearance.IsVisible()});
    graph_.AddProperty(node, kNameKey, NameOf(occurrence.ShownName(), definition.is_assembly));
    AddFacts(node, occurrence);
    return node;
  }

  void AddFacts(const Node& node, const ProductOccurrence& occurrence) {
    std::vector<Ref<AnnotationEntity>> annotations;
    std::vector<Ref<View>> views;
    for (const ProductOccurrence* source = &occurrence; source; source = source->prototype()) {
      std::ranges::move(annotations_.Of(*source), std::back_inserter(annotations));
      std::ranges::copy(source->views, std::back_inserter(views));
    }
    AddNotes(node, annotations, views);
    AddProperties(node, occurrence.InheritedAttributes());
    AddLayer(node, occurrence);
    AddLayerNames(node, occurrence);
  }

  void AddNotes(const Node& node, const std::vector<Ref<AnnotationEntity>>& annotations,
                const std::vector<Ref<View>>& views) {
    if (annotations.empty() && views.empty()) return;
    const std::string element = NotesElement(annotations, views, factor_, major_);
    if (element.empty()) return;
    has_shapes_ = true;
    graph_.AddProperty(node, kNotesKey, segments_.AddPacked(kNotes, element));
  }

  const Definition& DefinitionOf(const ProductOccurrence& occurrence, Place place) {
    place.appearance.layer = Graphics::kNone;
    place.appearance.show = true;  // a hidden one may be shown later
    const PartDefinition* const part = occurrence.InheritedPart();
    std::vector<ProductOccurrence*> components = occurrence.Components();
    const void* const first = components.empty() ? nullptr : components.front();
    const size_t hash = std::hash<const void*>()(part) * 31 + std::hash<const void*>()(first);
    for (const Definition* known : definitions_[hash])
      if (known->part == part && known->components == components && known->place.IsLike(place)) return *known;

    std::vector<Node> below;
    if (part) below = AddParts(*part, place);
    const bool is_assembly = !components.empty() || below.size() != 1;
    for (const ProductOccurrence* component : components)
      if (const std::optional<Node> child = AddOccurrence(*component, place)) below.push_back(*child);
    const Node node = is_assembly ? graph_.AddAssembly(below) : below[0];
    if (is_assembly) {
      graph_.AddProperty(node, kNameKey, NameOf(occurrence.Definition().ShownName(), true));
      graph_.AddProperty(node, kUnitsKey, unit_->second);
    }
    all_definitions_.push_back(
        std::make_unique<Definition>(Definition{part, std::move(components), std::move(place), node, is_assembly}));
    definitions_[hash].push_back(all_definitions_.back().get());
    return *all_definitions_.back();
  }

  // --- exact geometry

  // What an item has beside lines and points.
  enum class Surfaces : uint8_t { None, Exact, Others };

  static Surfaces SurfacesOf(const RepresentationItem& item, const Place& place) {
    if (Is<PolyBrepModel>(&item)) return Surfaces::Others;
    const auto* const body = As<BrepModel>(&item);
    if (!body) return Surfaces::None;
    if (!body->brep) return Surfaces::Others;
    if (FacesOf(*body->brep).empty()) return Surfaces::None;
    return place.appearance.IsVisible() ? Surfaces::Exact : Surfaces::Others;  // bodies can't be hidden in the file
  }

  // Readers take the exact geometry of a part for all of its surfaces, so that others need a part of their own, and for
  // all of its lines, which are exact only where all are.
  std::vector<Node> AddParts(const PartDefinition& part, const Place& above) {
    const Place place = above.Below(part);
    std::vector<ProductTree::Piece> bodies, curves;
    bool has_others = false, has_other_lines = false, is_whole = options_.jt_content != JtContent::Meshes;
    if (is_whole)
      ForEachItem(part, place, [&](const RepresentationItem& item, const Place& at) {
        if (at.appearance.removed) return;
        const Surfaces surfaces = SurfacesOf(item, at);
        const bool is_curve = surfaces == Surfaces::None;
        has_others |= surfaces == Surfaces::Others;
        std::optional<ProductTree::Piece> piece;
        // Exact lines would fall apart at the corners of polylines.
        if (surfaces != Surfaces::Others && at.appearance.IsVisible() && !Is<PolyWire>(&item))
          piece = ProductTree::PieceOf(item, at.placement * place.placement.Inverse(), at.appearance);
        if (piece) (is_curve ? curves : bodies).push_back(std::move(*piece));
        else if (is_curve) has_other_lines |= !Is<CoordinateSystem>(&item) && !Is<PlaneItem>(&item);  // never seen
        else if (surfaces == Surfaces::Exact) is_whole = false;
      });
    const auto stream_of = [&](std::vector<ProductTree::Piece> pieces) -> std::optional<BodyStream> {
      if (!is_whole || pieces.empty()) return {};
      return ToBodyStream(ProductTree(std::move(pieces)), model_.unit);
    };
    std::optional<BodyStream> stream;
    if (!has_other_lines && !curves.empty()) {
      curves.insert(curves.begin(), bodies.begin(), bodies.end());
      stream = stream_of(std::move(curves));
    }
    if (!stream) stream = stream_of(bodies);
    if (!stream && !bodies.empty()) Report(Severity::Warning, "The file has only meshes of " + part.name());
    if (!stream) return {AddPart(part, {place})};
    std::vector<Node> nodes = {AddPart(part, {.place = place, .left_out = Surfaces::Others, .faces = &stream->faces})};
    const GraphOutput::Segment segment = segments_.AddPacked(kXtBody, BodiesElement(stream->bytes, major_));
    graph_.AddProperty(nodes[0], kXtBodyKey, segment);
    graph_.AddProperty(nodes[0], kBodyKindKey, "XTBrep");
    has_shapes_ = true;
    if (has_others) nodes.push_back(AddPart(part, {.place = place, .left_out = Surfaces::Exact}));
    return nodes;
  }

  // --- parts, in several levels of detail

  // An item as the finest level shows it.
  struct FineItem {
    RepresentationItem* item;
    Matrix4x4 placement;  // in the part
    Appearance appearance;
    std::vector<Node> shapes;
    size_t triangles;
    const std::vector<uint32_t>* faces;  // their numbers in the exact geometry; null without that
  };

  struct PartOutput {
    Place place;
    Surfaces left_out = Surfaces::None;
    const std::vector<std::vector<uint32_t>>* faces = nullptr;  // of each exact body, as in FineItem
    std::optional<MeshParameters> mesh = {};
    std::vector<FineItem> fine = {};
    size_t body_count = 0;
  };

  Node AddPart(const PartDefinition& part, PartOutput output) {
    output.mesh = options_.MeshAt(output.place.placement);
    std::vector<Node> nodes, levels;
    for (const auto& item : part.items)
      if (const std::optional<Node> node = AddItem(*item, output.place, output)) nodes.push_back(*node);
    if (!nodes.empty()) levels.push_back(graph_.AddGroup(nodes, {}));
    AddCoarserLevels(output.fine, levels);
    const Node node = graph_.AddPart(levels);
    graph_.AddProperty(node, kNameKey, NameOf(part.name(), false));
    graph_.AddProperty(node, kUnitsKey, unit_->second);
    AddProperties(node, part.attributes());
    if (output.left_out != Surfaces::Exact) AddNotes(node, annotations_.Of(part), part.views);
    return node;
  }

  std::optional<Node> AddItem(RepresentationItem& item, const Place& above, PartOutput& output) {
    if (IsBreakRequested()) throw WriteFailure{};
    const Place place = above.Below(item);
    if (place.appearance.removed) return {};
    Matrix4x4 placement = Scaled(place.Within(above, item));
    std::vector<Node> nodes;
    if (const auto* set = As<ItemSet>(&item)) {
      for (const auto& member : set->items())
        if (const std::optional<Node> node = AddItem(*member, place, output)) nodes.push_back(*node);
    } else {
      const Surfaces surfaces = SurfacesOf(item, place);
      const bool is_exact = output.faces && surfaces == Surfaces::Exact;
      if (output.left_out == Surfaces::Exact ? surfaces != Surfaces::Others
                                             : output.left_out != Surfaces::None && surfaces == output.left_out)
        return {};
      if (is_exact && options_.jt_content == JtContent::Bodies) return {};
      const std::vector<uint32_t>* const faces = is_exact ? &output.faces->at(output.body_count++) : nullptr;
      Appearance appearance = place.appearance;
      appearance.show = true;
      ItemShapes shapes =
          ShapesOf(item, appearance, output.mesh ? &*output.mesh : nullptr, factor_, materials_, scene_);
      for (LookedShape& shape : shapes.shapes) nodes.push_back(AddShape(shape, faces, 0));
      const Matrix4x4 moved = Moved(shapes.origin);
      placement = moved * placement;
      if (place.appearance.IsVisible())
        output.fine.push_back({&item, moved * Scaled(place.placement * output.place.placement.Inverse()), appearance,
                               nodes, shapes.triangles, faces});
    }
    if (nodes.empty()) return {};
    const Node node = graph_.AddGroup(nodes, LookOf(placement, !place.appearance.IsVisible()));
    if (!item.name().empty()) graph_.AddProperty(node, kNameKey, item.name());
    AddProperties(node, item.attributes());
    AddLayer(node, item);
    return node;
  }

  GraphOutput::Look LookOf(const Matrix4x4& placement, bool is_hidden) {
    GraphOutput::Look look{{}, is_hidden};
    if (placement != Matrix4x4()) look.attributes.push_back(graph_.AddTransform(placement));
    return look;
  }

  // For viewers that have much to show or little room. Only exact geometry can be meshed anew; what else there is looks
  // the same at all levels.
  void AddCoarserLevels(const std::vector<FineItem>& fine, std::vector<Node>& levels) {
    constexpr size_t kWorthwhile = 200;
    constexpr std::pair<double, double> kRatiosAndAngles[] = {{200, 50}, {40, 60}};
    size_t last_triangles = 0;
    for (const FineItem& item : fine) last_triangles += item.triangles;
    if (last_triangles < kWorthwhile) return;
    for (const auto& [ratio, angle] : kRatiosAndAngles) {
      MeshParameters mesh;
      mesh.chord_height_ratio = ratio, mesh.angle_tolerance = angle;
      std::vector<std::optional<ItemShapes>> coarse;
      size_t triangles = 0;
      for (const FineItem& item : fine) {
        const auto* const body = As<BrepModel>(item.item);
        std::optional<ItemShapes>& shapes = coarse.emplace_back();
        if (body && body->brep && item.triangles >= kWorthwhile)
          shapes = ShapesOf(*item.item, item.appearance, &mesh, factor_, materials_, scene_);
        if (shapes && (shapes->shapes.empty() || shapes->triangles >= item.triangles)) shapes.reset();
        triangles += shapes ? shapes->triangles : item.triangles;
      }
      if (2 * triangles > last_triangles) continue;
      last_triangles = triangles;
      std::vector<Node> nodes;
      for (size_t i = 0; i < fine.size(); ++i) {
        std::vector<Node> shapes = fine[i].shapes;
        if (coarse[i]) {
          shapes.clear();
          for (LookedShape& shape : coarse[i]->shapes)
            shapes.push_back(AddShape(shape, fine[i].faces, static_cast<int>(levels.size())));
        }
        if (!shapes.empty()) nodes.push_back(graph_.AddGroup(shapes, LookOf(fine[i].placement, false)));
      }
      levels.push_back(graph_.AddGroup(nodes, {}));
    }
  }

  Node AddShape(LookedShape& looked, const std::vector<uint32_t>* faces, int detail) {
    has_shapes_ = true;
    for (MeshTriangle& triangle : looked.shape.triangles)
      if (const auto face = static_cast<size_t>(triangle.face); faces && face < faces->size())
        triangle.face = static_cast<int32_t>((*faces)[face]);
    const ShapeSegment segment = SegmentOf(looked.shape, major_);
    const auto type = static_cast<SegmentType>(kFirstDetail + detail);
    const Node node = graph_.AddShape(looked.shape, segment, {AttributesOf(looked.material), false});
    graph_.AddProperty(node, kShapeKey, segments_.Add(type, segment.content));
    return node;
  }

  const std::vector<int32_t>& AttributesOf(uint32_t material) {
    const auto [known, is_new] = attributes_.try_emplace(material);
    std::vector<int32_t>& attributes = known->second;
    if (!is_new || material == kNoIndex) return attributes;
    const SceneMaterial& from = scene_.materials[material];
    attributes.push_back(graph_.AddMaterial(from));
    if (!from.maps.empty() && !std::exchange(has_maps_, true))
      Report(Severity::Warning, "The file has no textures for anything but colours");
    if (from.picture == kNoIndex) return attributes;
    const std::optional<Pixels> pixels = Decode(scene_.pictures[from.picture].values);
    constexpr uint32_t kMostSide = 32767;
    if (pixels && std::max(pixels->width, pixels->height) <= kMostSide)
      attributes.push_back(graph_.AddTexture(from, *pixels));
    else Report(Severity::Warning, "A picture that can't be read is left out: " + scene_.pictures[from.picture].name);
    return attributes;
  }

  // --- properties

  void AddProperties(const Node& node, const std::vector<Ref<Attribute>>& attributes) {
    UniqueNames titles;
    for (const auto& attribute : attributes) {
      if (!attribute->IsListed() || TextOf(attribute->title).starts_with("JT_"))
        continue;  // which came from such a file
      for (const AttributeValue& value : attribute->values) {
        std::string title = TextOf(attribute->title);
        if (const std::string part = TextOf(value.title); !part.empty()) title += '/' + part;
        if (const std::optional<GraphOutput::Value> known = ValueOf(value))
          graph_.AddProperty(node, titles.Add(title, {}) + std::string(kUserKeyEnd), *known);
      }
    }
  }

  static std::optional<GraphOutput::Value> ValueOf(const AttributeValue& value) {
    if (const auto* text = std::get_if<std::string>(&value.value)) return *text;
    if (const auto* whole = std::get_if<int32_t>(&value.value)) return *whole;
    // The format has single floats only; its users write numbers as texts.
    if (const auto* real = std::get_if<RealValue>(&value.value)) return NumberText(real->value);
    const auto* const time = std::get_if<TimeValue>(&value.value);
    if (!time) return {};
    using namespace std::chrono;
    const sys_seconds seconds_since{seconds(time->seconds)};
    const auto day = floor<days>(seconds_since);
    const year_month_day date(day);
    const hh_mm_ss clock(seconds_since - day);
    const auto part = [](auto number) { return static_cast<int16_t>(number); };
    return GraphOutput::Date{{part(static_cast<int>(date.year())), part(static_cast<unsigned>(date.month())),
                              part(static_cast<unsigned>(date.day())), part(clock.hours().count()),
                              part(clock.minutes().count()), part(clock.seconds().count())}};
  }

  void AddLayer(const Node& node, const GraphicEntity& entity) {
    const GraphicsRecord* const graphics = entity.graphics();
    if (graphics && graphics->layer != Graphics::kNone)
      graph_.AddProperty(node, kLayerKey, std::to_string(graphics->layer));
  }

  // As filters that show one layer each.
  void AddLayerNames(const Node& node, const ProductOccurrence& occurrence) {
    int number = 0;
    for (const Layer& layer : occurrence.layers) {
      if (layer.name.empty()) continue;
      std::string digits = std::to_string(++number);
      digits.insert(0, digits.size() < 3 ? 3 - digits.size() : 0, '0');
      graph_.AddProperty(node, std::string(kLayerFilterKey) + digits + std::string(kUserKeyEnd),
                         layer.name + '=' + std::to_string(layer.index));
    }
  }

  const ModelFile& model_;
  const WriteOptions& options_;
  const int major_;
  const std::pair<double, const char*>* const unit_;
  const double factor_;
  ProgressScope progress_;

  const HeldAnnotations annotations_;
  Scene scene_;  // holds the materials and pictures
  SceneMaterials materials_;
  std::unordered_map<uint32_t, std::vector<int32_t>> attributes_;  // of each material
  std::vector<std::unique_ptr<Definition>> all_definitions_;
  std::unordered_map<size_t, std::vector<const Definition*>> definitions_;
  GraphOutput graph_;
  Segments segments_;
  bool has_shapes_ = false;
  bool has_maps_ = false;  // told once
};

}  // namespace
}  // namespace jt

void WriteJt(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  jt::FileWriter(model, options).Write(files);
}

}  // namespace kvn::kernel
