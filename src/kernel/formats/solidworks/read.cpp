/*
 * Turns a file into a model with one root occurrence. The unit is read first, as bodies, features
 * and annotations are given it; then the description tells parts from assemblies and yields the
 * configurations to choose from. A single chosen configuration fills the root itself, several
 * become its children. Parts get bodies, annotations, material and features; assemblies get a
 * structure cut down to what the configuration uses. The streams and what was drawn are shared by
 * all these steps through the reader.
 */
#include <algorithm>
#include <charconv>
#include <unordered_map>
#include <unordered_set>

#include "base/lower_case.h"
#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/formats/shared/xml.h"
#include "kernel/formats/solidworks/annotations.h"
#include "kernel/formats/solidworks/assembly.h"
#include "kernel/formats/solidworks/drawn_components.h"
#include "kernel/formats/solidworks/features.h"
#include "kernel/formats/solidworks/materials.h"
#include "kernel/formats/solidworks/own_parts.h"
#include "kernel/formats/solidworks/part_bodies.h"
#include "kernel/formats/solidworks/properties.h"
#include "kernel/formats/solidworks/solidworks.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using namespace solidworks;

// In millimetres, by the numbers in which files name them: the designer's, while all that is stored is in metres.
constexpr double kUnits[] = {1, 10, 1000, 25.4, 304.8, 304.8, 1e-7, 1e-6, 1e-3, 0.0254, 2.54e-5};

class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source), options_(options), model_(model), streams_(source) {}

  void Read() {
    ReadUnit();
    auto tree = streams_.Read("swXmlContents/COMPINSTANCETREE");
    // That the stream is there makes the file an assembly, even if it's empty; its structure then
    // comes from what was drawn.
    is_assembly_ = tree.has_value();
    if (!is_assembly_) tree = streams_.Read("swXmlContents/Features");
    const bool has_tree = tree && !tree->empty();
    description_ = is_assembly_ && !has_tree ? DescribeAsDrawn(streams_.DrawnLists())
                                             : ReadDescription(tree.value_or(""), source_.budget());
    FindConfigurations();
    // These point into configurations_, which must not change from here on.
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
      // Children that merely weren't loaded count as well, so this fails only if each child was
      // tried and could not be read.
      const auto can_be_had = [](const auto& child) { return child->load_status != ProductStatus::Unloadable; };
      if (std::ranges::none_of(root->children(), can_be_had)) throw ReadFailure{};
    }
    if (options_.read_pmi) ReportOrientations();
    if (options_.read_attributes) {
      root->AddAttribute("SW-File Name", source_.Title());
      // Comes after Describe, which with a single configuration has written to this same root: its
      // values win over those of the file.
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
      // Starts out of range, and from_chars leaves it so where the text is no number; the model
      // then keeps the unit it had. A value of "3" gives kUnits[3], 25.4.
      size_t unit = std::size(kUnits);
      std::from_chars(value.data(), value.data() + value.size(), unit);
      if (unit >= std::size(kUnits)) break;
      model_.unit = kUnits[unit];
      model_.unit_from_cad = true;
      break;
    }
  }

  // Designers may give names to how they look at a model, without annotations. In which form isn't known.
  void ReportOrientations() {
    // A VIEWS element with nothing in it is passed over; the first other node is enough for the
    // one warning.
    const std::string text = streams_.Read("Contents/View Orientation Data").value_or("");
    for (XmlReader xml(text); xml.Next();)
      if (!xml.IsStart("VIEWS") && !xml.IsEnd("VIEWS"))
        return Report(Severity::Warning, "Views that are saved as orientations alone are left out");
  }

  // --- configurations

  static std::string StreamsOf(const Configuration& configuration) {
    return "Config-" + std::to_string(configuration.id);
  }

  // Of parts only those whose bodies are stored: the others would have to be built from their features.
  void FindConfigurations() {
    configurations_ = std::move(description_.configurations);
    if (is_assembly_) return;
    std::unordered_set<uint32_t> known;  // a damaged file would show the same bodies again and again
    std::erase_if(configurations_, [&](const Configuration& one) { return !known.insert(one.id).second; });
    if (configurations_.empty()) configurations_ = Undescribed();
    // Reads the whole stream and not just its name, so that a damaged one counts as not stored.
    // This draws on the allowance for unpacking.
    const auto is_stored = [&](const Configuration& configuration) {
      return streams_.Read("Contents/" + StreamsOf(configuration) + "-Partition").has_value();
    };
    // Stable, so that children and the names in the message keep the order of the description. The
    // names are gathered before their configurations are erased.
    const auto others = std::stable_partition(configurations_.begin(), configurations_.end(), is_stored);
    for (auto other = others; other != configurations_.end(); ++other)
      not_stored_ += (not_stored_.empty() ? "" : ", ") + other->name;
    configurations_.erase(others, configurations_.end());
  }

  // For parts whose description lists no configurations: the identifiers come from the names of
  // streams, and nothing else is set. "Contents/Config-3-Partition" gives 3.
  std::vector<Configuration> Undescribed() const {
    constexpr std::string_view kBefore = "Contents/Config-", kBehind = "-Partition";
    std::vector<Configuration> found;
    for (const std::string& name : streams_.Names()) {
      Configuration configuration;
      const char* const end = name.data() + name.size();
      // The number has to reach right up to the ending: "Config-3a-Partition" isn't taken for 3.
      if (name.starts_with(kBefore) && name.ends_with(kBehind) &&
          std::from_chars(name.data() + kBefore.size(), end, configuration.id).ptr == end - kBehind.size())
        found.push_back(configuration);
    }
    return found;
  }

  std::vector<const Configuration*> Chosen() const {
    std::vector<const Configuration*> chosen;
    // Only a single entry narrows the choice. With none, with several or with all_entries every
    // configuration is chosen, and OneOfSeveral decides which of them get their content.
    const bool is_one_wanted = !options_.all_entries && options_.entries.size() == 1;
    for (const Configuration& configuration : configurations_)
      if (!is_one_wanted || Lower(configuration.name) == Lower(options_.entries.front()))
        chosen.push_back(&configuration);
    // Who asked for one configuration and got it needn't hear of the others.
    if (!not_stored_.empty() && (!is_one_wanted || chosen.empty()))
      Report(Severity::Message, "Configurations whose bodies aren't stored: " + not_stored_);
    if (!chosen.empty()) return chosen;
    // NoSuchEntry says that there are configurations, but none of that name; with nothing to
    // choose from it's NoModel.
    throw ReadFailure{is_one_wanted && !configurations_.empty() ? ReadStatus::NoSuchEntry : ReadStatus::NoModel};
  }

  // Without its content, where nobody asked for that. What can't be read costs itself.
  Ref<ProductOccurrence> OneOfSeveral(const Configuration& configuration) {
    auto occurrence = Make<ProductOccurrence>();
    occurrence->set_name(configuration.name);
    occurrence->flags |= ProductConfiguration;
    if (configuration.is_active) occurrence->flags |= ProductDefault;
    Describe(configuration, *occurrence);
    // The active configuration is filled in any case; the others have only their name, flags and
    // properties by now.
    if (!options_.all_entries && !configuration.is_active) {
      occurrence->read_mode = ReadMode::AssemblyTree;
      occurrence->load_status = ProductStatus::NotLoaded;
      return occurrence;
    }
    try {
      Fill(configuration, *occurrence);
    } catch (const ReadFailure& failure) {
      // Other statuses concern more than this configuration and end the reading of the file.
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
    // For configuration 2 that is "docProps/Config-2-Properties.xml", and "Config-2-Properties" in
    // older files.
    const std::string stream = StreamsOf(configuration) + "-Properties";
    if (!configuration.name.empty()) occurrence.AddAttribute("SW-Configuration Name", configuration.name);
    AddProperties(streams_, "docProps/" + stream + ".xml", stream, occurrence);
  }

  void Fill(const Configuration& configuration, ProductOccurrence& occurrence) {
    if (!is_assembly_) return AddPart(configuration, occurrence);
    AddComponents(configuration, occurrence);
    const Annotations annotations = AddAnnotations(configuration, occurrence);
    if (!annotations.faces.empty()) Report(Severity::Message, "What annotations of assemblies are about isn't read");
    if (!std::ranges::all_of(annotations.views, &View::is_annotation_view))
      Report(Severity::Message, "What saved views of assemblies hide or move apart isn't read");
    if (options_.read_features) AddFeatures(configuration, occurrence.feature_trees);
  }

  void AddPart(const Configuration& configuration, ProductOccurrence& occurrence) {
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    PartBodies bodies(streams_, model_.unit, options_, *part);
    // Has to come before LinkFaces and TakeMadeFaces, which ask for the faces of these bodies.
    // Without bodies, annotations and features are still read, but have no faces to refer to.
    if (options_.WantsBodies()) bodies.Read(StreamsOf(configuration), WasDrawn(configuration));
    LinkFaces(AddAnnotations(configuration, *part), bodies);
    if (const PhysicalMaterialValues material = ReadMaterial(streams_, configuration.id); !material.name.empty())
      SetPhysicalMaterial(*part, material);
    if (options_.read_features) AddFeatures(configuration, part->feature_trees, bodies.TakeMadeFaces());
    // Set last: when a step before throws, the occurrence doesn't get a part that is half filled.
    occurrence.part = std::move(part);
  }

  void AddFeatures(const Configuration& configuration, std::vector<Ref<FeatureTree>>& trees,
                   const PartBodies::MadeFaces& made_faces = {}) try {
    const Design design = ReadDesign(streams_, StreamsOf(configuration), model_.unit, source_.budget().nodes);
    if (!design.tree) return;
    // Numbers that the design doesn't know are passed over. Assemblies hand in no faces, so their
    // features stay without geometry from here.
    for (const auto& [number, face] : made_faces)
      if (const auto feature = design.features.find(number); feature != design.features.end())
        feature->second->geometry.emplace_back(face.get());
    trees.push_back(design.tree);
  } catch (const ReadFailure&) {  // hosts hear of parts without any
  }

  // To a part, or to the occurrence of an assembly.
  template <class Holder>
  Annotations AddAnnotations(const Configuration& configuration, Holder& holder) {
    if (!options_.read_pmi) return {};
    const std::string& lists = streams_.DrawnLists();
    // Only one configuration has its annotations stored. The others get none, with a warning if
    // there are some that they might have had.
    if (!WasDrawn(configuration)) {
      if (HasAnnotations(lists))
        Report(Severity::Warning, "Annotations are stored for another configuration only: " + configuration.name);
      return {};
    }
    Annotations annotations = ReadAnnotations(lists, model_.unit, options_.pmi, source_.budget().nodes);
    holder.annotations = annotations.items;
    LinkDatums(holder.annotations);
    holder.views = annotations.views;
    return annotations;
  }

  static void LinkFaces(const Annotations& annotations, const PartBodies& bodies) {
    for (const auto& [markup, faces] : annotations.faces)
      for (const uint32_t identifier : faces) {
        // Null for identifiers that no face has or that several share. The markup then stays, but
        // without this link, as it does when the target is refused.
        const Ref<ReferenceOnTopology> face = bodies.FaceWith(identifier);
        auto link = Make<MarkupLinkedItem>();
        if (face && link->SetTarget(face.get())) markup->linked_items.push_back(link);
      }
  }

  // What was drawn last is stored.
  bool WasDrawn(const Configuration& configuration) const {
    // A lone configuration counts as drawn without the mark, which those from Undescribed aren't
    // given.
    return configuration.is_active || configurations_.size() == 1;
  }

  void AddComponents(const Configuration& configuration, ProductOccurrence& occurrence) {
    // Goes first because StructureOf copies the products: what is written to the originals later
    // wouldn't reach the occurrence.
    ReadOwnParts(description_.structure.products, configuration.product, source_, options_, streams_);
    FillOccurrence(StructureOf(configuration.product), source_, options_, model_, occurrence);
  }

  // An assembly with all that it uses. Others of the file, which may have thousands, are left out.
  ProductStructure StructureOf(size_t assembly) {
    // Products are numbered anew in the order in which they are met, level by level. If assembly 5
    // uses 7 and 2, and 7 uses 2, products becomes {5, 7, 2}, and the use of 2 within 7 now says
    // 2, its new place. Each product enters once, so shared ones aren't repeated and circular uses
    // come to an end.
    ProductStructure structure;
    structure.unit = description_.structure.unit;
    std::vector<size_t> products{assembly};  // by their places in this structure
    std::unordered_map<size_t, size_t> places{{assembly, 0}};
    // By index, since products grows while it is walked.
    for (size_t i = 0; i < products.size(); ++i) {
      // A copy, as the uses are renumbered below and other configurations still need the old
      // numbers.
      ProductStructure::Product product = description_.structure.products[products[i]];
      nodes_.Take(product.uses.size());
      for (ProductStructure::Use& use : product.uses) {
        const auto [place, is_new] = places.try_emplace(use.product, products.size());
        if (is_new) products.push_back(use.product);
        use.product = place->second;
      }
      structure.products.push_back(std::move(product));
    }
    // The assembly is the occurrence itself, so what it uses, renumbered already, forms the roots.
    structure.roots = structure.products[0].uses;
    return structure;
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  Streams streams_;
  // Kept for the whole reader, so that the structures of all configurations draw on one quota. It
  // is initialised from source_, which has to be declared before it.
  Quota nodes_ = source_.budget().nodes;
  Description description_;
  bool is_assembly_ = false;
  std::vector<Configuration> configurations_;
  std::string not_stored_;  // the names of others
};

}  // namespace

void ReadSolidWorks(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

}  // namespace kvn::kernel
