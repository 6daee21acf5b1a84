/*
 * Turns the XML description of a document into products, their uses in each other, and
 * configurations. One pass goes through the elements; references and properties belong to the
 * model that began last. Products get their index when their id is first met, so an element may
 * name a model that is described further on. Files have no such forward references and must stand
 * before the models that name them. A second pass then gives uses the configuration of their
 * product.
 */
#include "kernel/formats/solidworks/assembly.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "base/lower_case.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::solidworks {
namespace {

bool IsYes(const XmlReader& xml, std::string_view attribute) { return Lower(xml.Raw(attribute)) == "yes"; }

// An empty text leaves the matrix as it is by default. A text with too few numbers throws, which
// ends the reading of the whole description.
Matrix4x4 PlaceOf(std::string_view text) {
  Matrix4x4 place;
  if (text.empty()) return place;
  for (double& value : place.m) {
    // Where only blanks are left, the search gives npos, and more than the size must not be
    // removed.
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc()) throw ReadFailure{};
    text.remove_prefix(end - text.data());
  }
  return place;
}

// A colour with blue first, another one, that of lines, then shares: ambient, diffuse, glossy, how much so, transparent.
Look LookOf(std::string_view text) {
  // Unlike a place, a colour that can't be read in full does no harm to the rest: the look stays
  // at its defaults.
  Look look;
  std::array<double, 8> values{};
  for (double& value : values) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc()) return look;
    text.remove_prefix(end - text.data());
  }
  // Clamped before the cast, which is undefined for doubles out of range.
  const auto color = static_cast<uint32_t>(std::clamp(values[0], 0., double{0xFFFFFF}));
  // Red is in the lowest byte: 33023 is 0x0080FF, so red is 1, green 128/255 and blue 0.
  const auto part = [&](int shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
  look.color = Color{part(0), part(8), part(16)};
  look.alpha = static_cast<float>(1 - std::clamp(values[7], 0., 1.));
  return look;
}

// Good for one reading, as the result is moved out. The maps keep views of the ids, not copies, so
// the text must last until the end.
class DescriptionReader {
 public:
  explicit DescriptionReader(LoadBudget& budget) : budget_(budget) {}

  Description Read(std::string_view text) {
    structure_.unit = 1000;
    // An index and not a pointer, because the products move when their vector grows.
    std::optional<size_t> product;
    for (XmlReader xml(text); xml.Next();) {
      if (xml.IsStart("swFile")) {
        files_[xml.Raw("id")] = {xml.Text("swPath"), xml.Raw("swDocType") == "PART"};
      } else if (xml.IsStart("swModel")) {
        product = ProductOf(xml.Raw("id"));
        Describe(xml, structure_.products[*product]);
      } else if (xml.IsStart("swReference") && product) {
        // Must come before the product is looked up: it may add a product, after which a reference
        // into the vector would dangle.
        ProductStructure::Use use = UseOf(xml);
        structure_.products[*product].uses.push_back(std::move(use));
      } else if (xml.IsStart("swProperty") && product) {
        // Finds only uses that were read before it.
        Paint(xml, structure_.products[*product].uses);
      } else if (xml.IsStart("swConfiguration")) {
        description_.configurations.push_back(
            {xml.Index("swID").value_or(0), xml.Text("swName"), IsYes(xml, "swMostRecentConfiguration"),
             IsYes(xml, "swConfigurationNeedsUpdate"), ProductOf(xml.Raw("swModelRef"))});
      }
    }
    for (ProductStructure::Product& product : structure_.products)
      for (ProductStructure::Use& use : product.uses) Complete(use);
    return std::move(description_);
  }

 private:
  struct File {
    std::string path;
    bool is_part = true;
  };

  // A new id gets the next index and an empty product, which Describe fills when its model comes.
  // If none comes, it stays without specifics, and Complete skips its uses.
  size_t ProductOf(std::string_view id) {
    const auto [known, is_new] = products_.try_emplace(id, structure_.products.size());
    if (is_new) structure_.products.emplace_back();
    return known->second;
  }

  void Describe(const XmlReader& xml, ProductStructure::Product& product) const {
    const auto file = files_.find(xml.Raw("swFileRef"));
    // Models whose file isn't known count as parts with an empty path. The reference keeps the
    // temporary alive.
    const auto& [path, is_part] = file == files_.end() ? File() : file->second;
    product.name = xml.Text("swName");
    product.files = {path};
    product.is_assembly = !is_part;
    const std::string configuration = xml.Text("swConfigurationName");
    product.specific = InformationOf(xml.Index("swConfigurationId").value_or(0), configuration);
    // As its file says too, which may be missing.
    if (!configuration.empty()) product.attributes = {Make<Attribute>("SW-Configuration Name", configuration)};
  }

  ProductStructure::Use UseOf(const XmlReader& xml) {
    ProductStructure::Use use;
    // As in "Wheel-1", the form that Paint looks for.
    use.name = xml.Text("swName") + "-" + xml.Text("swReferenceNumber");
    use.product = ProductOf(xml.Raw("swModelRef"));
    use.place = PlaceOf(xml.Raw("swTransform"));
    use.is_suppressed = IsYes(xml, "swSuppressed");
    use.is_flexible = IsYes(xml, "swFlexible");
    use.look.hidden = IsYes(xml, "swHidden");
    if (IsYes(xml, "swExcludeFromBOM")) use.attributes.push_back(Make<Attribute>("Exclude from BOM", "Yes"));
    SolidWorksInformation information;
    information.node = xml.Text("swID");
    use.specific = std::make_shared<ModellerInformation>(std::move(information));
    return use;
  }

  // The assembly may call it "Wheel-1@Car" or "Wheel<1>".
  static void Paint(const XmlReader& xml, std::vector<ProductStructure::Use>& uses) {
    std::string name = xml.Text("swReference");
    // "Wheel-1@Car" loses all from the last @; without one, rfind gives npos and the name stays
    // whole. "Wheel<1>" then becomes "Wheel-1".
    name = name.substr(0, name.rfind('@'));
    if (const size_t number = name.rfind('<'); number != name.npos && name.ends_with('>'))
      name[number] = '-', name.pop_back();
    const auto use = std::ranges::find(uses, name, &ProductStructure::Use::name);
    if (use == uses.end()) return;
    const Look look = LookOf(xml.Raw("swColor"));
    use->look.color = look.color, use->look.alpha = look.alpha;
  }

  // Which configuration it shows is known when all products are.
  void Complete(ProductStructure::Use& use) const {
    const auto& shown = structure_.products[use.product].specific;
    if (!shown) return;
    // A copy, since the product's own is shared by all its uses; only the node comes from the use.
    SolidWorksInformation information = std::get<SolidWorksInformation>(*shown);
    information.node = std::get<SolidWorksInformation>(*use.specific).node;
    // Each use has its own copy of the name, which adds up where a product is used often.
    TakeCopy(information.configuration_name, budget_);
    use.specific = std::make_shared<ModellerInformation>(std::move(information));
  }

  LoadBudget& budget_;
  Description description_;
  // Refers into the member above, which has to be declared first.
  ProductStructure& structure_ = description_.structure;
  std::unordered_map<std::string_view, File> files_;       // by id
  std::unordered_map<std::string_view, size_t> products_;  // by id
};

}  // namespace

Description ReadDescription(std::string_view text, LoadBudget& budget) { return DescriptionReader(budget).Read(text); }

// Leaves the node unset, as that belongs to a use and not to a product.
std::shared_ptr<const ModellerInformation> InformationOf(uint32_t configuration, std::string name) {
  SolidWorksInformation information;
  information.configuration = static_cast<int32_t>(configuration);
  information.configuration_name = std::move(name);
  return std::make_shared<ModellerInformation>(std::move(information));
}

}  // namespace kvn::kernel::solidworks
