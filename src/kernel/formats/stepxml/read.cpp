#include "base/lower_case.h"
#include "base/packing.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/shared/origin.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/product_structure.h"
#include "kernel/formats/shared/unit_words.h"
#include "kernel/formats/shared/xml_tree.h"
#include "kernel/formats/stepxml/stepxml.h"
#include "kernel/model/model_file.h"

namespace kvn::kernel {
namespace {

using Product = ProductStructure::Product;
using Use = ProductStructure::Use;

bool Is(pugi::xml_node element, std::string_view name) { return element.name() == name; }

// Contexts and shapes are called by their type in some editions, in others by what they are in general.
bool IsA(pugi::xml_node element, std::string_view type) {
  const std::string_view stated = element.attribute("xsi:type").value();
  return Is(element, type) || stated.substr(stated.find(':') + 1) == type;
}

// The first of that name below the element, however deep: editions of the schema differ in what stands between.
pugi::xml_node Below(pugi::xml_node element, std::string_view name) {
  return element.find_node([&](pugi::xml_node node) { return Is(node, name); });
}

// The first text at or below the element: "<Name><CharacterString>axle</CharacterString></Name>".
std::string TextOf(pugi::xml_node element) {
  const auto text = [](pugi::xml_node node) { return Trimmed(node.child_value()); };
  if (!text(element).empty()) return std::string(text(element));
  return std::string(text(element.find_node([&](pugi::xml_node node) { return !text(node).empty(); })));
}

// "<Id id='4711'/>", "<Id><Identifier id='4711'/></Id>" or "<Id>4711</Id>".
std::string IdOf(pugi::xml_node element) {
  const pugi::xml_node id = element.child("Id");
  if (const pugi::xml_attribute own = id.attribute("id")) return own.value();
  if (const pugi::xml_attribute inner = Below(id, "Identifier").attribute("id")) return inner.value();
  return TextOf(id);
}

class Reader {
 public:
  Reader(const XmlTree& xml, const StepOptions& options) : xml_(xml), options_(options) {}

  // In millimetres; nothing where the file doesn't tell.
  std::optional<double> Unit() const {
    for (const pugi::xml_node element : xml_.elements())
      if (IsA(element, "GeometricCoordinateSpace"))
        for (const pugi::xml_node unit : element.child("Units").children())
          if (const auto length = LengthOf(Target(unit))) return length;
    for (const pugi::xml_node element : xml_.elements())
      if (const auto length = LengthOf(element)) return length;
    return {};
  }

  ProductStructure Read() {
    for (const pugi::xml_node element : xml_.elements())
      if (Is(element, "PartView")) AddProduct(element);
    std::vector<bool> used(views_.size());
    for (size_t i = 0; i < views_.size(); ++i) {
      for (const pugi::xml_node relation : views_[i].children("ViewOccurrenceRelationship")) AddUse(relation, i);
      for (const Use& use : structure_.products[i].uses) used[use.product] = true;
    }
    const auto shows_something = [&](size_t i) {
      return !structure_.products[i].uses.empty() || !structure_.products[i].files.empty();
    };
    for (size_t i = 0; i < views_.size(); ++i)
      if (!used[i] && (views_.size() == 1 || shows_something(i))) structure_.roots.emplace_back().product = i;
    if (lost_places_ > 0) Report(Severity::Warning, "Placements that can't be read: " + std::to_string(lost_places_));
    if (lost_uses_ > 0) Report(Severity::Warning, "Components that aren't in the file: " + std::to_string(lost_uses_));
    return std::move(structure_);
  }

 private:
  pugi::xml_node Target(pugi::xml_node element) const { return xml_.Find(element.attribute("uidRef").value()); }

  static std::optional<double> LengthOf(pugi::xml_node element) {
    static constexpr std::pair<std::string_view, double> kOthers[] = {{"inch", 25.4}, {"foot", 304.8}, {"yard", 914.4}};
    if (!Is(element, "Unit")) return {};
    const std::string name = Lower(TextOf(element.child("Name"))), prefix = Lower(TextOf(element.child("Prefix")));
    for (const auto& [other, length] : kOthers)
      if (name == other) return length;
    if (name != "metre" && name != "meter") return {};
    for (const UnitPrefix& known : kUnitPrefixes)
      if (Lower(known.word) == prefix) return 1000 * known.factor;
    return {};
  }

  // --- products

  void AddProduct(pugi::xml_node view) {
    pugi::xml_node part = view.parent();
    while (part && !Is(part, "Part")) part = part.parent();
    const size_t number = views_.size();
    views_.push_back(view);
    Product& product = structure_.products.emplace_back();
    const std::string id = IdOf(part), name = TextOf(part.child("Name"));
    product.name = (options_.prefer_product_name && !name.empty()) || id.empty() ? name : id;
    for (pugi::xml_node teller = view; teller; teller = teller == part ? pugi::xml_node() : teller.parent())
      AddAttributes(teller, product.attributes);
    AddFiles(view, product);
    for (const pugi::xml_node occurrence : view.children("Occurrence"))
      occurrences_[occurrence.attribute("uid").value()] = {number, occurrence};
  }

  void AddAttributes(pugi::xml_node element, std::vector<Ref<Attribute>>& attributes) const {
    for (const pugi::xml_node assignment : element.children("PropertyValueAssignment"))
      for (const pugi::xml_node values : assignment.children())
        for (const pugi::xml_node value : values.children("PropertyValue")) {
          const pugi::xml_node definition = value.child("Definition");
          std::string title = TextOf(definition);
          if (title.empty()) title = IdOf(Target(Below(definition, "PropertyDefinition")));
          if (title.empty()) title = TextOf(value.child("Name"));
          if (std::string text = TextOf(value.child("ValueComponent")); !title.empty() && !text.empty())
            attributes.push_back(Make<Attribute>(std::move(title), std::move(text)));
        }
  }

  // The shape of a part names its file; else a document of the part is one.
  void AddFiles(pugi::xml_node view, Product& product) const {
    const auto add = [&](pugi::xml_node file) {
      if (std::string name = FileName(file);
          !name.empty() && std::ranges::find(product.files, name) == product.files.end())
        product.files.push_back(std::move(name));
    };
    add(Target(Target(view.child("DefiningGeometry")).child("ExternalFile")));
    for (const pugi::xml_node document : view.children("DocumentAssignment"))
      add(Target(document.child("AssignedDocument")));
  }

  static std::string FileName(pugi::xml_node file) {
    if (!Is(file, "File")) return {};
    const pugi::xml_node item = Below(file.child("Locations"), "ExternalItem");
    const std::string name = IdOf(item);
    return name.empty() ? IdOf(file) : name;
  }

  // --- uses

  void AddUse(pugi::xml_node relation, size_t user) {
    const auto occurrence = occurrences_.find(relation.child("Related").attribute("uidRef").value());
    if (occurrence == occurrences_.end()) {
      ++lost_uses_;
      return;
    }
    const auto& [product, described] = occurrence->second;
    Use use;
    use.product = product;
    use.name = NameOf(described);
    use.place = PlaceOf(relation);
    for (const pugi::xml_node teller : {described, relation}) AddAttributes(teller, use.attributes);
    structure_.products[user].uses.push_back(std::move(use));
  }

  // Empty for that of the product.
  std::string NameOf(pugi::xml_node occurrence) const {
    using NameFrom = StepOptions::NameFrom;
    if (options_.occurrence_name == NameFrom::Product) return {};
    const std::string name = TextOf(occurrence.child("Name"));
    return name.empty() ? IdOf(occurrence) : name;
  }

  Matrix4x4 PlaceOf(pugi::xml_node relation) {
    const pugi::xml_node placement = relation.child("Placement");
    if (!placement) return {};
    const pugi::xml_node referred = Target(placement);
    const pugi::xml_node operation = Below(referred ? referred : placement, "CartesianTransformation");
    const std::vector<double> axes = NumbersIn<double>(operation.child_value("RotationMatrix")),
                              origin = NumbersIn<double>(operation.child_value("TranslationVector"));
    const bool has_axes = axes.size() == 9;
    if (!operation || (!axes.empty() && !has_axes) || (!origin.empty() && origin.size() != 3)) return LosePlace();
    Matrix4x4 place;
    for (size_t i = 0; i < 9 && has_axes; ++i) place.m[i / 3 * 4 + i % 3] = axes[i];
    for (size_t i = 0; i < origin.size(); ++i) place.m[12 + i] = origin[i];
    return std::isfinite(place.Determinant()) && place.Determinant() != 0 ? place : LosePlace();
  }
  Matrix4x4 LosePlace() {
    ++lost_places_;
    return {};
  }

  const XmlTree& xml_;
  const StepOptions& options_;
  ProductStructure structure_;
  std::vector<pugi::xml_node> views_;                                                    // of the products
  std::unordered_map<std::string_view, std::pair<size_t, pugi::xml_node>> occurrences_;  // with what they show
  size_t lost_places_ = 0, lost_uses_ = 0;
};

bool IsPacked(const Source& source) { return source.Head().starts_with("\x1F\x8B"); }

// The text of the file, for packed ones in the room given.
std::string_view TextOf(const Source& source, std::string& unpacked) {
  if (!IsPacked(source)) return source.Content();
  std::optional<std::string> text = UnpackGzip(source.Content(), source.budget().unpacked);
  if (!text) throw ReadFailure{};
  return unpacked = std::move(*text);
}

}  // namespace

bool IsStepXml(const Source& source) {
  const std::string_view head = source.Head();
  if (IsPacked(source)) return source.extension() == ".stpxz";
  return head.find("<?xml") < 64 && (head.find(":Uos") != head.npos || head.find("<Uos") != head.npos);
}

FileInformation DescribeStepXml(const Source& source) {
  std::string unpacked;
  return OriginIn(
      TextOf(source, unpacked),
      {.around = "Header", .system = "OriginatingSystem", .program = "PreprocessorVersion", .time = "TimeStamp"});
}

void ReadStepXml(const Source& source, const LoadOptions& options, ModelFile& model) {
  std::string unpacked;
  const XmlTree xml(TextOf(source, unpacked), "uid");
  Reader reader(xml, options.step);
  const std::optional<double> unit = reader.Unit();
  model.unit = unit.value_or(options.default_unit.value_or(1));
  model.unit_from_cad = unit.has_value();
  FillModel(reader.Read(), source, options, model);
}

}  // namespace kvn::kernel
