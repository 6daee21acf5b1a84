#include "kernel/formats/creo/components.h"

#include <map>
#include <memory>
#include <unordered_set>

#include "base/report.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/component_search.h"
#include "kernel/formats/creo/elements.h"
#include "kernel/formats/shared/components_within.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/source.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::creo {
namespace {

enum MemberType { kAssembly = 1, kPart = 2 };

class Reader {
 public:
  Reader(const Field& summary, const Looks& looks, const Source& source, const LoadOptions& options)
      : summary_(summary),
        looks_(looks),
        source_(source),
        elements_(ReadElements(summary["assem_top"])),
        search_(options) {}

  ProductStructure Read(const Sections& sections) {
    if (!sections.IsEncrypted("AllFeatur")) losses_.Try([&] { ReadFeatures(sections); });
    if (!sections.IsEncrypted("FeatDefsCmp")) losses_.Try([&] { ReadDefinitions(sections); });
    for (const Field member : summary_["members"])
      if (!referred_.contains(member.Whole("id", 0))) losses_.Try([&] { Add(member); }, member.Text("name"));
    for (const auto& [id, definition] : definitions_)
      if (suppressed_.contains(id)) losses_.Try([&] { AddSuppressed(definition); });
    losses_.ReportAs("Components");
    if (family_members_ > 0)
      Report(Severity::Warning, "Members of families that show their generic part: " + std::to_string(family_members_));
    if (cuts_ > 0)
      Report(Severity::Warning,
             "Holes and cuts that the assembly makes in its components, which are left out: " + std::to_string(cuts_));
    if (looks_.faces_within > 0)
      Report(Severity::Warning,
             "Colours that the assembly gives to single faces of its components, which are left out: " +
                 std::to_string(looks_.faces_within));
    return std::move(structure_);
  }

 private:
  void ReadFeatures(const Sections& sections) {
    enum Type { kHole = 911, kRound = 913, kChamfer = 914, kCut = 916, kComponent = 1000 };
    constexpr int kSuppressed = -5;
    const Data features(sections.Content("AllFeatur"), sections.allowance());
    for (const Field feature : features["Sld_Features"]["layer_list"])
      if (feature.Whole("layer_id", 0) == kSuppressed) suppressed_.insert(feature.Whole("feat_id", 0));
    for (const Field feature : features["Sld_Features"]) {
      const int type = feature["feat_type_ptr"].Whole("type", kComponent), id = feature.Whole("id", 0);
      if (type != kComponent) referred_.insert(id);
      const bool changes_parts = type == kHole || type == kRound || type == kChamfer || type == kCut;
      cuts_ += changes_parts && !suppressed_.contains(id);
    }
  }

  void ReadDefinitions(const Sections& sections) {
    definition_data_ = std::make_unique<const Data>(sections.Content("FeatDefsCmp"), sections.allowance());
    for (const Field component : (*definition_data_)["Sld_FeatDefsCmp"]["feat_defs_1000"])
      definitions_.try_emplace(component.Whole("id", 0), component);
  }

  static Field ModelOf(const Field& definition) { return definition["dat_ptr"]["model_ptr"]; }

  // A member of a family stands in the file of the generic part, which is shown: nothing but the features tells how it
  // differs. But designers may have the system keep members in files of their own.
  std::string FileOf(std::string_view name, std::string_view family, bool is_part) {
    if (!family.empty() && family != name) {
      const std::string own = std::string(name) + (is_part ? ".xpr" : ".xas");
      if (search_.Find(own, source_.path())) return own;
      ++family_members_;
      name = family;
    }
    return std::string(name) + (is_part ? ".prt" : ".asm");
  }

  // "M4<BOLT>" is a member of a family too.
  ProductStructure::Use& AddUse(int id, int type, std::string_view name, std::string_view family,
                                const Matrix4x4& place) {
    if (const size_t end = name.find('<'); end != name.npos) {
      family = name.substr(end + 1, name.find('>') - end - 1);
      name = name.substr(0, end);
    }
    if (name.empty() || (type != kPart && type != kAssembly)) throw Unreadable{"no file of a known kind"};
    ProductStructure::Use use;
    use.name = name;
    use.product = structure_.ProductIn(FileOf(name, family, type == kPart));
    use.place = place;
    if (looks_.whole) use.look = *looks_.whole;
    if (const auto look = looks_.of.find(id); look != looks_.of.end()) use.look = look->second;
    use.look.hidden = elements_.hidden.contains({ElementType::Feature, id});
    ProEInformation information;
    information.part = name, information.member = id, information.member_type = type;
    use.specific = std::make_shared<ModellerInformation>(std::move(information));
    return structure_.roots.emplace_back(std::move(use));
  }

  void Add(const Field& member) {
    const auto vector = [&](std::string_view name) {
      const std::span<const double> numbers = member.Numbers(name, 3);
      return Vec3{numbers[0], numbers[1], numbers[2]};
    };
    const int id = member.Whole("id");
    std::string_view name = member.Text("name"), family = member.Text("family_name");
    // The summary may have the name of the family, or one from before the file was renamed.
    const auto definition = definitions_.find(id);
    const std::string_view loaded = definition == definitions_.end() ? "" : ModelOf(definition->second).Text("name");
    if (!loaded.empty() && loaded != name) name = loaded, family = {};
    // In an exploded view, the summary has the components where that shows them.
    const bool is_placed =
        definition != definitions_.end() && definition->second["place_rec_ptr"]["local_sys"].Numbers().size() == 12;
    AddUse(
        id, member.Whole("type"), name, family,
        is_placed ? PlaceOf(definition->second) : MatrixOf(vector("e1"), vector("e2"), vector("e3"), vector("origin")));
  }

  void AddSuppressed(const Field& component) {
    const Field model = ModelOf(component);
    if (!model) return;
    AddUse(component.Whole("id"), model.Whole("object_type"), model.Text("name"), {}, PlaceOf(component))
        .is_suppressed = true;
  }

  static Matrix4x4 PlaceOf(const Field& definition) {
    const std::span<const double> m = definition["place_rec_ptr"].Numbers("local_sys", 12);
    const auto axis = [&](int i) { return Normalized(Vec3{m[i], m[i + 3], m[i + 6]}); };  // units may differ
    return MatrixOf(axis(0), axis(1), axis(2), {m[9], m[10], m[11]});
  }

  const Field summary_;
  const Looks& looks_;
  const Source& source_;
  const Elements elements_;
  std::unique_ptr<const Data> definition_data_;
  std::map<int, Field> definitions_;  // of components, by their numbers
  std::unordered_set<int> suppressed_;
  std::unordered_set<int> referred_;  // what something else was made of, such as its mirror image
  int family_members_ = 0, cuts_ = 0;
  ComponentSearch search_;
  ProductStructure structure_;
  Losses losses_;
};

uint32_t NumberOf(const ProductOccurrence& component) {
  const auto* const specific = component.information()->Specific<ProEInformation>();
  return specific ? specific->member : 0;
}

}  // namespace

ProductStructure ReadComponents(const Sections& sections, const Field& summary, const Looks& looks,
                                const Source& source, const LoadOptions& options) {
  return Reader(summary, looks, source, options).Read(sections);
}

void PaintWithin(ProductOccurrence& assembly, const Looks& looks) {
  ComponentsWithin components(assembly, NumberOf);
  for (const auto& [path, look] : looks.within)
    if (ProductOccurrence* const component = components.Find(path)) ImposeLook(*component, look);
}

}  // namespace kvn::kernel::creo
