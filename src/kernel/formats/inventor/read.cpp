/*
 * Fills a model from the compound file of a part or an assembly. Reader goes through the property
 * sets first, because the unit found there scales bodies and meshes, and the material is set on
 * the part later. Then come the structure of an assembly and the bodies, with colours, names and
 * features from other segments. Bodies that an assembly changes are collected in parts of their
 * own, by component. They replace the original parts at the top level at once, and further down in
 * a callback that the model keeps until it is complete.
 */
#include <algorithm>

#include "kernel/formats/acis/stored_bodies.h"
#include "kernel/formats/inventor/changes.h"
#include "kernel/formats/inventor/features.h"
#include "kernel/formats/inventor/inventor.h"
#include "kernel/formats/inventor/notes.h"
#include "kernel/formats/inventor/segments.h"
#include "kernel/formats/shared/property_set.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using namespace inventor;

// Of the sets that every file has: what designers fill in. Only what they add themselves has a name in the file.
struct KnownProperty {
  // A property is known by its set and number together, since numbers repeat: 5 is Keywords in one
  // set and Part Number in another.
  std::string_view set;
  uint32_t number;
  std::string_view name;
};
constexpr std::string_view kSummary = "Inventor Summary Information", kDesign = "Design Tracking Properties";
constexpr std::string_view kAdded = "Inventor User Defined Properties", kModel = "_Private Model Information";
constexpr KnownProperty kProperties[] = {
    {kSummary, 2, "Title"},        {kSummary, 3, "Subject"},   {kSummary, 4, "Author"},
    {kSummary, 5, "Keywords"},     {kSummary, 6, "Comments"},  {kSummary, 9, "Revision Number"},
    {kDesign, 5, "Part Number"},   {kDesign, 7, "Project"},    {kDesign, 9, "Cost Center"},
    {kDesign, 10, "Checked By"},   {kDesign, 20, "Material"},  {kDesign, 29, "Description"},
    {kDesign, 30, "Vendor"},       {kDesign, 37, "Standard"},  {kDesign, 41, "Designer"},
    {kDesign, 42, "Engineer"},     {kDesign, 43, "Authority"}, {kDesign, 48, "Manufacturer"},
    {kDesign, 55, "Stock Number"},
};

// In millimetres, by the numbers that files have for units from centimetres on.
constexpr int32_t kFirstUnit = 11268;
constexpr double kUnits[] = {10, 1, 1000, 1e-3, 25.4, 304.8, 914.4};

struct PropertySet {
  std::string name;
  std::vector<FileProperty> properties;
};

// All sets say their names; empty for other streams.
PropertySet SetAt(const CompoundFile& file, std::string_view path) {
  // The number of the property that holds the name of its set.
  constexpr uint32_t kName = 255;
  PropertySet set;
  // Streams of property sets begin with the byte 5 in their path; others aren't read at all.
  if (!path.starts_with('\5')) return set;
  set.properties = ReadProperties(file.Read(path).value_or(""));
  const auto name = std::ranges::find(set.properties, kName, &FileProperty::number);
  // Without a name nobody could tell what the numbers mean, so the properties are dropped as well.
  if (name == set.properties.end()) return {};
  if (const auto* const text = std::get_if<std::string>(&name->value)) set.name = *text;
  // The name is no property for users. Its text is copied before, as erasing ends the iterator.
  set.properties.erase(name);
  return set;
}

class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source), options_(options), model_(model), file_(source.Content()) {}

  void Read() {
    auto root = Make<ProductOccurrence>();
    root->set_name(source_.Title());
    // Has to come before AddBodies, which uses the unit of the model.
    ReadPropertiesOf(*root);
    std::optional<Assembly> assembly = ReadAssembly(file_, allowance_);
    root->EditInformation().specific = InformationOf(assembly ? FileKind::Assembly : FileKind::Part);
    auto part = Make<PartDefinition>();
    part->set_name(root->name());
    const bool are_bodies_known = AddBodies(assembly.has_value(), *part);
    // Only a part fails for lack of bodies; an assembly may consist of components alone. A file
    // that isn't whole is reported as unreadable rather than as empty.
    if (!assembly && !are_bodies_known)
      throw ReadFailure{file_.IsWhole() ? ReadStatus::NoModel : ReadStatus::CannotRead};
    // A density without a name is not enough for a material.
    if (!assembly && !material_.name.empty()) SetPhysicalMaterial(*part, material_);
    // An assembly gets a part of its own only if it has bodies or meshes itself.
    if (!assembly || !part->items.empty()) root->part = std::move(part);
    model_.roots = {root};
    if (!assembly) return;
    // Needs the parts that AddBodies has filled, and has to come before the components are moved
    // away.
    ShowChanged(assembly->components);
    FillOccurrence(std::move(assembly->components), source_, options_, model_, *root);
    // The callback may run when this reader is gone, so it owns what it needs and copies the
    // option. Only the model is held by reference and must stay where it is. The root is looked up
    // when it runs.
    model_.when_complete = [&model = model_, changes = std::move(assembly->changes), cut = std::move(changed_parts_),
                            moves = std::move(assembly->moves), keeps_hidden = options_.read_hidden] {
      MoveWithin(*model.roots.front(), moves);
      ShowCutWithin(*model.roots.front(), cut, model.unit);
      ChangeWithin(*model.roots.front(), changes, keeps_hidden);
    };
  }

 private:
  void ReadPropertiesOf(ProductOccurrence& root) {
    constexpr uint32_t kUnit = 8;
    for (const std::string_view path : file_.Paths()) {
      PropertySet set = SetAt(file_, path);
      // AddProperty moves the property away, so the unit and the material are read before it. They
      // are needed even if no attributes are wanted.
      for (FileProperty& property : set.properties) {
        if (set.name == kModel && property.number == kUnit) SetUnit(property);
        if (set.name == kDesign) ReadMaterial(property);
        if (options_.read_attributes) AddProperty(set.name, property, root);
      }
    }
  }

  void SetUnit(const FileProperty& property) {
    const auto* const number = std::get_if<int32_t>(&property.value);
    // Numbers from 11268 to 11274 are known: 11272 gives index 4, so 25.4 mm. With others the
    // model keeps the unit it had.
    if (!number || *number < kFirstUnit || *number - kFirstUnit >= std::ssize(kUnits)) return;
    model_.unit = kUnits[*number - kFirstUnit];
    model_.unit_from_cad = true;
  }

  void ReadMaterial(const FileProperty& property) {
    constexpr uint32_t kName = 20, kDensity = 61;
    // A stored density of 7.85 becomes 7850.
    constexpr double kGramsForCubicCentimetre = 1000;
    if (const auto* const name = std::get_if<std::string>(&property.value); name && property.number == kName)
      material_.name = *name;
    if (const auto* const density = std::get_if<RealValue>(&property.value); density && property.number == kDensity)
      material_.density = density->value * kGramsForCubicCentimetre;
  }

  static void AddProperty(std::string_view set, FileProperty& property, ProductOccurrence& root) {
    const auto is_this = [&](const KnownProperty& known) {
      return known.set == set && known.number == property.number;
    };
    const auto* const known = std::ranges::find_if(kProperties, is_this);
    // Known properties get their name from the table, those that designers added keep the one in
    // the file, and the rest is left out.
    if (known != std::end(kProperties)) property.name = known->name;
    else if (set != kAdded) return;
    AddAttribute(std::move(property), root);
  }

  // False when the file doesn't say whether there are any.
  bool AddBodies(bool is_assembly, PartDefinition& part) {
    // True says only that the segment is there, even if no body is found in it; so an empty part
    // can still be opened.
    constexpr uint32_t kBodies = 0xF645595C;
    const std::unique_ptr<Segment> bodies =
        FindSegment(file_, is_assembly ? "AmBREPSegment" : "PmBRepSegment", allowance_);
    if (!bodies) return false;
    // Everything that is known about the bodies is gathered here first, because AddAcisBodies gets
    // it together with their content.
    AcisData data;
    data.unit = kStoredUnit;
    const BodyNumbers numbers = NumbersOf(*bodies);
    for (const auto& [object, number] : numbers) data.own_bodies.insert(number);
    if (const std::unique_ptr<Segment> shown =
            FindSegment(file_, is_assembly ? "AmGraphicsSegment" : "PmGraphicsSegment", allowance_)) {
      AddLooks(*shown, data);
      // The quotient turns stored lengths into units of the model.
      AddMeshes(*shown, kStoredUnit / model_.unit, source_.budget().corners, part);
      AddHidden(numbers, *shown, data);
    }
    if (const std::unique_ptr<Segment> browser = FindSegment(file_, "PmBrowserSegment", allowance_)) {
      AddNames(numbers, *browser, data);
      if (options_.read_features) AddFeatures(*browser, part);
    }
    if (is_assembly) AddOwners(numbers, data);
    for (const Block& block : bodies->blocks()) {
      // One of two headers begins the data. What isn't found gives npos, the largest value, so the
      // minimum is the header that is there, or npos if neither is.
      const size_t begin = std::min(block.data.find("ACIS BinaryFile"), block.data.find("ASM BinaryFile"));
      if (block.kind != kBodies || begin == std::string_view::npos) continue;
      data.content = block.data.substr(begin);
      AddAcisBodies(data, model_.unit, part);
    }
    return true;
  }

  void AddOwners(const BodyNumbers& numbers, AcisData& data) {
    for (const auto& [object, component] : OwnersOfBodies(file_, allowance_)) {
      const auto number = numbers.find(object);
      if (number == numbers.end()) continue;
      // All changed bodies of a component share one part, made with the first of them. AcisData
      // gets a bare pointer, and changed_parts_ keeps the part alive.
      Ref<PartDefinition>& part = changed_parts_[component];
      if (!part) part = Make<PartDefinition>();
      data.other_parts.emplace(number->second, part.get());
    }
  }

  void ShowChanged(ProductStructure& components) const {
    for (ProductStructure::Use& use : components.roots) {
      // The key is a path of a single number, so this reaches only components directly below the
      // root.
      const auto changed = changed_parts_.find({std::get<InventorInformation>(*use.specific).node});
      // A part that got no items would make the component vanish; the original stays instead.
      if (changed == changed_parts_.end() || changed->second->items.empty()) continue;
      // A copy, because other uses may share the product and have to keep the original part.
      ProductStructure::Product product = components.products[use.product];
      product.part = changed->second;
      product.part->set_name(product.name);
      // The new product goes to the end, so its index is the size before it is added: 5 with
      // products 0 to 4.
      use.product = components.products.size();
      components.products.push_back(std::move(product));
    }
  }

  void AddFeatures(const Segment& browser, PartDefinition& part) const try {
    // The tree is added only once it is read completely, so a failure leaves none behind and the
    // bodies are still read.
    if (Ref<FeatureTree> tree = ReadFeatures(browser, source_.budget().nodes))
      part.feature_trees.push_back(std::move(tree));
  } catch (const ReadFailure&) {  // hosts hear of parts without any
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  const CompoundFile file_;
  // Bound through source_, which therefore has to be declared before it.
  Allowance& allowance_ = source_.budget().unpacked;
  PhysicalMaterialValues material_;
  // Filled by AddOwners, used by ShowChanged and then moved into the callback.
  CutParts changed_parts_;
};

}  // namespace

void ReadInventor(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

}  // namespace kvn::kernel
