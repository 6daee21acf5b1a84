#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <functional>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "base/files.h"
#include "base/lower_case.h"
#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/component_search.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/shared/archive.h"
#include "kernel/formats/shared/xml.h"
#include "kernel/formats/solidworks/annotations.h"
#include "kernel/formats/solidworks/assembly.h"
#include "kernel/formats/solidworks/displayed.h"
#include "kernel/formats/solidworks/features.h"
#include "kernel/formats/solidworks/materials.h"
#include "kernel/formats/solidworks/properties.h"
#include "kernel/formats/solidworks/solidworks.h"
#include "kernel/formats/solidworks/streams.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using namespace solidworks;

// In millimetres, by the numbers in which files name them: the designer's, while all that is stored is in metres.
constexpr double kUnits[] = {1, 10, 1000, 25.4, 304.8, 304.8, 1e-7, 1e-6, 1e-3, 0.0254, 2.54e-5};

class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source), options_(options), model_(model), streams_(source), allowance_(source.budget().unpacked) {}

  void Read() {
    ReadUnit();
    std::string tree = streams_.Read("swXmlContents/COMPINSTANCETREE").value_or("");
    is_assembly_ = !tree.empty();
    if (!is_assembly_) tree = streams_.Read("swXmlContents/Features").value_or("");
    description_ = ReadDescription(tree, source_.budget());
    FindConfigurations();
    const std::vector<const Configuration*> chosen = Chosen();
    auto root = Make<ProductOccurrence>();
    root->set_name(source_.Title());
    ProgressScope progress("Reading SolidWorks file", static_cast<int32_t>(chosen.size()));
    if (chosen.size() == 1) {
      progress.Offer(1);
      Describe(*chosen.front(), *root);
      Fill(*chosen.front(), *root);
    } else {
      root->flags |= ProductContainer;
      for (const Configuration* configuration : chosen) {
        progress.Offer(1);
        root->AddChild(OneOfSeveral(*configuration).get());
      }
      const auto can_be_had = [](const auto& child) { return child->load_status != ProductStatus::Unloadable; };
      if (std::ranges::none_of(root->children(), can_be_had)) throw ReadFailure{};
    }
    if (options_.read_attributes) {
      root->AddAttribute("SW-File Name", source_.Title());
      AddProperties(streams_, "docProps/custom.xml", "\5DocumentSummaryInformation", *root);
    }
    model_.roots = {root};
  }

 private:
  void ReadUnit() {
    const std::string text = streams_.Read("docProps/ISolidWorksInformation.xml").value_or("");
    for (XmlReader xml(text); xml.Next();) {
      if (!xml.IsStart("property") || xml.Raw("name") != "SW_UnitsLinear" || !xml.Next()) continue;
      const std::string value = xml.Content();
      size_t unit = std::size(kUnits);
      std::from_chars(value.data(), value.data() + value.size(), unit);
      if (unit >= std::size(kUnits)) break;
      model_.unit = kUnits[unit];
      model_.unit_from_cad = true;
      break;
    }
  }

  // --- configurations

  static std::string StreamsOf(const Configuration& configuration) {
    return "Config-" + std::to_string(configuration.id);
  }
  std::optional<std::string> BuiltBodies(const Configuration& configuration) {
    return streams_.Read("Contents/" + StreamsOf(configuration) + "-Partition");
  }

  // Of parts only those whose bodies are stored: the others would have to be built from their features.
  void FindConfigurations() {
    configurations_ = std::move(description_.configurations);
    if (is_assembly_) return;
    std::unordered_set<uint32_t> known;  // a damaged file would show the same bodies again and again
    std::erase_if(configurations_, [&](const Configuration& one) { return !known.insert(one.id).second; });
    if (configurations_.empty()) configurations_ = Undescribed();
    const auto is_stored = [&](const Configuration& configuration) { return BuiltBodies(configuration).has_value(); };
    const auto others = std::stable_partition(configurations_.begin(), configurations_.end(), is_stored);
    for (auto other = others; other != configurations_.end(); ++other)
      not_stored_ += (not_stored_.empty() ? "" : ", ") + other->name;
    configurations_.erase(others, configurations_.end());
  }

  std::vector<Configuration> Undescribed() const {
    constexpr std::string_view kBefore = "Contents/Config-", kBehind = "-Partition";
    std::vector<Configuration> found;
    for (const std::string& name : streams_.Names()) {
      Configuration configuration;
      const char* const end = name.data() + name.size();
      if (name.starts_with(kBefore) && name.ends_with(kBehind) &&
          std::from_chars(name.data() + kBefore.size(), end, configuration.id).ptr == end - kBehind.size())
        found.push_back(configuration);
    }
    return found;
  }

  std::vector<const Configuration*> Chosen() const {
    std::vector<const Configuration*> chosen;
    const bool is_one_wanted = !options_.all_entries && options_.entries.size() == 1;
    for (const Configuration& configuration : configurations_)
      if (!is_one_wanted || Lower(configuration.name) == Lower(options_.entries.front()))
        chosen.push_back(&configuration);
    if (!not_stored_.empty() && (!is_one_wanted || chosen.empty()))
      Report(Severity::Message, "Configurations whose bodies aren't stored: " + not_stored_);
    if (!chosen.empty()) return chosen;
    throw ReadFailure{is_one_wanted && !configurations_.empty() ? ReadStatus::NoSuchEntry : ReadStatus::NoModel};
  }

  // Without its content, where nobody asked for that. What can't be read costs itself.
  Ref<ProductOccurrence> OneOfSeveral(const Configuration& configuration) {
    auto occurrence = Make<ProductOccurrence>();
    occurrence->set_name(configuration.name);
    occurrence->flags |= ProductConfiguration;
    if (configuration.is_active) occurrence->flags |= ProductDefault;
    Describe(configuration, *occurrence);
    if (!options_.all_entries && !configuration.is_active) {
      occurrence->read_mode = ReadMode::AssemblyTree;
      occurrence->load_status = ProductStatus::NotLoaded;
      return occurrence;
    }
    try {
      Fill(configuration, *occurrence);
    } catch (const ReadFailure& failure) {
      if (failure.status != ReadStatus::CannotRead) throw;
      Report(Severity::Warning, "Configuration that can't be read: " + configuration.name);
      occurrence->read_mode = ReadMode::Failed;
      occurrence->load_status = ProductStatus::Unloadable;
    }
    return occurrence;
  }

  // --- content

  void Describe(const Configuration& configuration, ProductOccurrence& occurrence) {
    occurrence.EditInformation().specific = InformationOf(configuration.id, configuration.name);
    if (configuration.needs_update) occurrence.flags |= ProductConfigurationNotUpdated;
    if (!options_.read_attributes) return;
    const std::string stream = StreamsOf(configuration) + "-Properties";
    if (!configuration.name.empty()) occurrence.AddAttribute("SW-Configuration Name", configuration.name);
    AddProperties(streams_, "docProps/" + stream + ".xml", stream, occurrence);
  }

  void Fill(const Configuration& configuration, ProductOccurrence& occurrence) {
    if (is_assembly_) AddComponents(configuration, occurrence);
    else AddBodies(configuration, occurrence);
    if (options_.read_features)
      AddFeatures(configuration, is_assembly_ ? occurrence.feature_trees : occurrence.part->feature_trees);
  }

  void AddBodies(const Configuration& configuration, ProductOccurrence& occurrence) {
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    faces_.clear();
    if (options_.WantsBodies()) ReadBodies(configuration, *part);
    if (options_.read_pmi && HasAnnotations(DrawnLists())) {
      if (WasDrawn(configuration)) AddAnnotations(*part);
      else Report(Severity::Warning, "Annotations are stored for another configuration only: " + configuration.name);
    }
    if (const PhysicalMaterialValues material = ReadMaterial(streams_, configuration.id); !material.name.empty())
      SetPhysicalMaterial(*part, material);
    occurrence.part = std::move(part);
  }

  void AddFeatures(const Configuration& configuration, std::vector<Ref<FeatureTree>>& trees) try {
    const Design design = ReadDesign(streams_, StreamsOf(configuration), model_.unit, source_.budget().nodes);
    if (!design.tree) return;
    for (const auto& [number, face] : made_faces_)
      if (const auto feature = design.features.find(number); feature != design.features.end())
        feature->second->geometry.emplace_back(face.get());
    trees.push_back(design.tree);
  } catch (const ReadFailure&) {  // hosts hear of parts without any
  }

  void ReadBodies(const Configuration& configuration, PartDefinition& part) {
    made_faces_.clear();
    const auto built = BuiltBodies(configuration);
    if (!built || !AddBodies(*built, 1, part)) throw ReadFailure{};  // the second tells how they came to be
    AddImported(configuration, part);
    if (WasDrawn(configuration)) ShowAsDrawn(part);
    if (WasDrawn(configuration) && streams_.IsCompound()) PaintAsDrawn();
    ShowThrough(LookOfPart(streams_.Read("Contents/" + StreamsOf(configuration)).value_or("")), part);
  }

  // What comes from other systems and was left as it was; older files have it with the feature that imported it.
  void AddImported(const Configuration& configuration, PartDefinition& part) {
    const auto imported = streams_.Read(StreamsOf(configuration) + "-FeatureBodies/LocalBodies");
    if (imported && part.items.empty()) AddBodies(*imported, SIZE_MAX, part);
    else if (imported && WasDrawn(configuration)) AddForgotten(*imported, part);
    if (!part.items.empty()) return;
    const auto features = streams_.Read("Contents/" + StreamsOf(configuration) + "-ResolvedFeatures");
    if (features && features->find("moMBimport_c") != features->npos) AddBodies(*features, SIZE_MAX, part);
  }

  // Built bodies may have been made of imported ones. What was drawn beside them is still there.
  void AddForgotten(std::string_view imported, PartDefinition& part) {
    const auto place = [](Vec3 corner) {
      constexpr double kMicron = 1e-6;
      return std::array{std::llround(corner.x / kMicron), std::llround(corner.y / kMicron),
                        std::llround(corner.z / kMicron)};
    };
    std::set<std::array<long long, 3>> built;
    size_t face_count = 0;
    for (const auto& item : part.items) {
      for (const Vec3& corner : CornersOf(*item)) built.insert(place(corner));
      if (const auto* const body = As<BrepModel>(item.get()); body && body->brep)
        face_count += FacesOf(*body->brep).size();
    }
    const DrawnBodies drawn(DrawnLists());
    if (drawn.face_count() <= face_count) return;
    AddBodies(imported, SIZE_MAX, part, [&](const RepresentationItem& item) {
      const std::vector<Vec3> corners = CornersOf(item);
      const auto known = std::ranges::count_if(corners, [&](Vec3 corner) { return built.contains(place(corner)); });
      return drawn.Find(corners) && 2 * static_cast<size_t>(known) <= corners.size();
    });
  }

  static bool IsNear(Color a, Color b) {
    const auto is_near = [](float x, float y) { return std::abs(x - y) < 0.01f; };
    return is_near(a.red, b.red) && is_near(a.green, b.green) && is_near(a.blue, b.blue);
  }

  static void ShowThrough(const Look& look, const PartDefinition& part) {
    if (!look.alpha) return;
    for (const auto& item : part.items) {
      const Style* const style = item->graphics() ? Tables().StyleAt(item->graphics()->style) : nullptr;
      const Color color = (style ? ColorOf(*style) : look.color).value_or(*look.color);
      if (IsNear(color, *look.color)) SetColor(*item, *look.color, *look.alpha);
    }
  }

  // False when there are none that can be read.
  bool AddBodies(std::string_view stream, size_t most, PartDefinition& part,
                 const std::function<bool(const RepresentationItem&)>& is_wanted = {}) {
    size_t count = 0;
    for (auto piece = NextPiece(stream, 0, allowance_); piece && count < most; ++count) {
      for (TransmittedItem& item : ReadTransmittedBodies(piece->content, 1000 / model_.unit, options_.parasolid)) {
        if (is_wanted && !is_wanted(*item.item)) continue;
        if (options_.read_features) NoteMakers(item);
        NoteFaces(item);
        part.items.push_back(std::move(item.item));
      }
      piece = NextPiece(stream, piece->end, allowance_);
    }
    return count > 0;
  }

  static Ref<ReferenceOnTopology> ReferenceTo(const BrepModel& item, uint32_t position) {
    auto face = Make<ReferenceOnTopology>();
    face->brep = item.brep.get();
    face->item_kind = Kind::Face;
    face->indices = {position};
    return face;
  }

  void NoteMakers(const TransmittedItem& item) {
    for (const auto& [position, feature] : item.makers)
      made_faces_.emplace_back(feature, ReferenceTo(static_cast<BrepModel&>(*item.item), position));
  }

  // Identifiers that several bodies have say nothing.
  void NoteFaces(const TransmittedItem& item) {
    const auto* const model = As<BrepModel>(item.item.get());
    for (uint32_t i = 0; model && i < item.faces.size(); ++i)
      if (const auto [known, is_new] = faces_.try_emplace(item.faces[i], model, i); !is_new)
        known->second.first = nullptr;
  }

  void AddAnnotations(PartDefinition& part) {
    Box room;
    for (const auto& item : part.items)
      if (const auto* const body = As<BrepModel>(item.get()); body && body->brep)
        room.Extend(RoughBoxOf(*body->brep).value_or(Box()));
    Annotations annotations = ReadAnnotations(DrawnLists(), room, model_.unit, source_.budget().nodes);
    for (const auto& [markup, faces] : annotations.faces)
      for (const uint32_t identifier : faces) {
        const auto face = faces_.find(identifier);
        if (face == faces_.end() || !face->second.first) continue;
        auto link = Make<MarkupLinkedItem>();
        const auto& [item, position] = face->second;
        if (link->SetTarget(ReferenceTo(*item, position).get())) markup->linked_items.push_back(link);
      }
    part.annotations = std::move(annotations.items);
    part.views = std::move(annotations.views);
  }

  // What was drawn last is stored.
  bool WasDrawn(const Configuration& configuration) const {
    return configuration.is_active || configurations_.size() == 1;
  }
  const std::string& DrawnLists() {
    if (drawn_) return *drawn_;
    drawn_ = streams_.Read("Contents/DisplayLists").value_or("");
    if (auto piece = NextPiece(*drawn_, 0, allowance_)) drawn_ = std::move(piece->content);
    return *drawn_;
  }

  // Nothing says which bodies are hidden, but those that are shown were drawn.
  void ShowAsDrawn(PartDefinition& part) {
    if (part.items.size() < 2) return;
    const DrawnBodies drawn(DrawnLists());
    std::vector<RepresentationItem*> hidden;
    std::map<size_t, std::vector<RepresentationItem*>> shown;  // by their drawing
    for (const auto& item : part.items) {
      const std::vector<Vec3> corners = CornersOf(*item);
      if (corners.empty()) continue;
      if (const auto body = drawn.Find(corners)) shown[*body].push_back(item.get());
      else hidden.push_back(item.get());
    }
    if (shown.empty()) return;  // there is no drawing of this
    for (RepresentationItem* const item : hidden) SetShow(*item, false);
    for (const auto& [body, items] : shown)
      if (items.size() == 1 && items[0]->name().empty()) items[0]->set_name(drawn.NameOf(body));
  }

  // Bodies of old files don't have the colours that designers gave to features.
  void PaintAsDrawn() {
    for (const DrawnFace& face : DrawnFacesIn(DrawnLists())) {
      const auto known = faces_.find(face.identifier);
      if (!face.color || known == faces_.end() || !known->second.first) continue;
      const auto& [item, position] = known->second;
      const Graphics* const own = item->brep->FaceGraphics(position);
      const Style* const look = own ? Tables().StyleAt(own->style) : nullptr;
      if (look && IsNear(ColorOf(*look).value_or(*face.color), *face.color)) continue;
      Graphics graphics = own ? *own : Graphics();
      Style style = look ? *look : Style();  // how transparent it is stays
      style.has_material = false;
      style.color = Tables().AddColor(*face.color);
      graphics.style = Tables().AddStyle(style);
      item->brep->SetFaceGraphics(position, graphics);
    }
  }

  // In metres.
  std::vector<Vec3> CornersOf(const RepresentationItem& item) const {
    std::vector<Vec3> corners;
    const auto* const body = As<BrepModel>(&item);
    if (!body || !body->brep) return corners;
    for (TopExp_Explorer vertex(ShapeOf(*body->brep), TopAbs_VERTEX); vertex.More(); vertex.Next()) {
      const gp_Pnt at = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
      corners.push_back(Vec3{at.X(), at.Y(), at.Z()} * (model_.unit / 1000));
    }
    return corners;
  }

  void AddComponents(const Configuration& configuration, ProductOccurrence& occurrence) {
    ReadOwnParts(configuration.product);
    FillOccurrence(StructureOf(configuration.product), source_, options_, model_, occurrence);
  }

  // An assembly with all that it uses. Others of the file, which may have thousands, are left out.
  ProductStructure StructureOf(size_t assembly) {
    ProductStructure structure;
    structure.unit = description_.structure.unit;
    std::vector<size_t> products{assembly};  // by their places in this structure
    std::unordered_map<size_t, size_t> places{{assembly, 0}};
    for (size_t i = 0; i < products.size(); ++i) {
      ProductStructure::Product product = description_.structure.products[products[i]];
      nodes_.Take(product.uses.size());
      for (ProductStructure::Use& use : product.uses) {
        const auto [place, is_new] = places.try_emplace(use.product, products.size());
        if (is_new) products.push_back(use.product);
        use.product = place->second;
      }
      structure.products.push_back(std::move(product));
    }
    structure.roots = structure.products[0].uses;
    return structure;
  }

  // Of the assembly and of all that it uses.
  void ReadOwnParts(size_t assembly) {
    std::vector<ProductStructure::Product>& products = description_.structure.products;
    ComponentSearch search(options_, source_.path());
    std::vector<std::unique_ptr<OpenFile>> files;
    std::vector<std::pair<size_t, Streams*>> open{{assembly, nullptr}};  // each with the file that its user has
    std::vector<bool> is_known(products.size());
    while (!open.empty()) {
      const auto [number, around] = open.back();
      open.pop_back();
      ProductStructure::Product& product = products[number];
      if (!product.is_assembly && !product.content) product.content = OwnPart(product, around);
      Streams* within = number == assembly ? &streams_ : nullptr;
      if (!within && HasOwnParts(product)) {
        if (std::optional<Source> file = FileOf(product, around, search))
          within = &files.emplace_back(std::make_unique<OpenFile>(std::move(*file)))->streams;
      }
      for (const ProductStructure::Use& use : product.uses) {
        if (use.is_suppressed || is_known[use.product]) continue;
        is_known[use.product] = true;
        open.emplace_back(use.product, within);
      }
    }
  }

  // Parts and assemblies that one assembly alone has are files within its own: "Part2^Assembly.sldprt".
  struct OpenFile {
    explicit OpenFile(Source file) : source(std::move(file)), streams(source) {}
    const Source source;
    Streams streams;
  };

  static PathParts PathOf(const ProductStructure::Product& product) {
    return SplitPath(product.files.empty() ? std::string() : product.files.front());
  }
  static bool IsOwn(const ProductStructure::Product& product) {
    return PathOf(product).name.find('^') != std::string::npos;
  }
  static std::optional<std::string> ReadOwn(const ProductStructure::Product& product, Streams* around) {
    const std::string name = PathOf(product).name;
    return around && IsOwn(product) ? around->Read("VirtualComp/" + name.substr(0, name.find('^'))) : std::nullopt;
  }

  bool HasOwnParts(const ProductStructure::Product& assembly) const {
    return std::ranges::any_of(assembly.uses, [&](const ProductStructure::Use& use) {
      return !use.is_suppressed && IsOwn(description_.structure.products[use.product]);
    });
  }

  std::optional<Source> FileOf(const ProductStructure::Product& assembly, Streams* around,
                               ComponentSearch& search) const {
    if (IsOwn(assembly)) {
      auto content = ReadOwn(assembly, around);
      return content ? std::optional(source_.Piece(PathOf(assembly).name, std::move(*content))) : std::nullopt;
    }
    if (assembly.files.empty()) return {};
    const auto path = search.Find(assembly.files.front(), source_.path());
    return path ? std::optional(source_.Another(*path)) : std::nullopt;
  }

  // Null for others, and for those that can't be read: these are missing like any other file.
  Ref<ModelFile> OwnPart(const ProductStructure::Product& product, Streams* around) try {
    const PathParts path = PathOf(product);
    // What came from another system ("plate.step.SLDPRT") is here, however far down it is used.
    auto file = streams_.Read("ImportedComp/" + path.name + path.extension);
    if (!file) file = ReadOwn(product, around);
    if (!file) return nullptr;
    LoadOptions options = options_;
    options.entries = {std::get<SolidWorksInformation>(*product.specific).configuration_name};
    options.all_entries = false;
    auto model = Make<ModelFile>();
    const Source source = source_.Piece(path.name + ".sldprt", std::move(*file));
    Reader reader(source, options, *model);
    if (reader.streams_.Read("swXmlContents/COMPINSTANCETREE")) return nullptr;  // no end of assemblies in each other
    reader.Read();
    return model;
  } catch (const ReadFailure&) {
    return nullptr;
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  Streams streams_;
  Allowance& allowance_;
  Quota nodes_ = source_.budget().nodes;
  Description description_;
  bool is_assembly_ = false;
  std::vector<Configuration> configurations_;
  std::string not_stored_;                                                     // the names of others
  std::vector<std::pair<uint32_t, Ref<ReferenceOnTopology>>> made_faces_;      // by the features that made them
  std::unordered_map<uint32_t, std::pair<const BrepModel*, uint32_t>> faces_;  // by their identifiers
  std::optional<std::string> drawn_;
};

}  // namespace

void ReadSolidWorks(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

}  // namespace kvn::kernel
