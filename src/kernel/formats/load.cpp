#include "kernel/formats/load.h"

#include <filesystem>
#include <unordered_map>
#include <unordered_set>

#include "base/report.h"
#include "kernel/formats/component_search.h"
#include "kernel/formats/exclusions.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

// Another place in the scene for the same content: new nodes, whose prototypes are those of the original or itself.
Ref<ProductOccurrence> SameTree(ProductOccurrence& original) {
  auto node = Make<ProductOccurrence>();
  node->SetPrototype(original.prototype() ? original.prototype() : &original);
  node->set_name(original.name());
  if (original.graphics()) node->EditGraphics() = *original.graphics();
  if (original.location) node->location.Reset(original.location->Clone());
  node->flags = original.flags;
  node->load_status = original.load_status;
  node->read_mode = original.read_mode;
  if (original.information()) node->EditInformation() = *original.information();
  for (const auto& child : original.children()) node->AddChild(SameTree(*child).get());
  if (original.external_data()) node->SetExternalData(SameTree(*original.external_data()).get());
  return node;
}

class Loader {
 public:
  Loader(const Source& source, const LoadOptions& options) : options_(options), search_(options) {
    if (!source.path().empty()) components_.try_emplace(Canonical(source.path()));
  }

  LoadedModel Read(const Source& source, const LoadOptions& options) {
    const Format* const format = FindFormat(source);
    if (!format) return {ReadStatus::UnknownFormat, {}};
    if (!format->read) return {ReadStatus::NoReader, {}};
    auto model = Make<ModelFile>();
    model->modellers = {format->code};
    model->file = source.path();
    try {
      format->read(source, options, *model);
    } catch (const ReadFailure& failure) {
      return {failure.status, {}};
    }
    ApplyExclusions(options, *model);
    if (model->roots.empty()) model->roots.push_back(Make<ProductOccurrence>());
    for (ProductOccurrence* occurrence : model->Occurrences()) {
      ProductInformation& information = occurrence->EditInformation();
      information.modeller = format->code;
      information.unit = model->unit;
      information.unit_from_cad = model->unit_from_cad;
    }
    for (const auto& root : model->roots) root->EditInformation().file = source.path();
    return {LoadComponents(*model) ? ReadStatus::Read : ReadStatus::MissingComponents, model};
  }

 private:
  static std::string Canonical(const std::string& path) {
    std::error_code ignored;
    return std::filesystem::weakly_canonical(path, ignored).string();
  }

  // False when one is missing, here or further down.
  bool LoadComponents(const ModelFile& model) {
    bool complete = true;
    for (const auto& root : model.roots) complete &= LoadComponents(*root, model);
    return complete;
  }

  bool LoadComponents(ProductOccurrence& occurrence, const ModelFile& model) {
    bool complete = true;
    // Files of our own may bring the components along.
    if (occurrence.flags & ProductExternalReference && !occurrence.external_data())
      complete = LoadComponent(occurrence, model);
    for (const auto& child : occurrence.children()) complete &= LoadComponents(*child, model);
    return complete;
  }

  bool LoadComponent(ProductOccurrence& occurrence, const ModelFile& model) {
    ProductInformation& information = occurrence.EditInformation();
    const auto path = search_.Find(information.original_file, model.file);
    Component* const component = path ? &ComponentAt(*path, model.unit) : nullptr;
    if (!component || !component->root) {
      if (missing_.insert(information.original_file).second)
        Report(Severity::Warning, "Component file missing or unreadable: " + information.original_file);
      occurrence.read_mode = ReadMode::Failed;
      occurrence.load_status = ProductStatus::MissingComponents;
      return false;
    }
    information.file = *path;
    occurrence.read_mode = ReadMode::Full;  // it may have been missing when the assembly was written
    occurrence.load_status = ProductStatus::Loaded;
    // Each node of the scene has its own occurrences below; the parts are shared.
    const bool needs_copy = std::exchange(component->is_used, true);
    const Ref<ProductOccurrence> root = needs_copy ? SameTree(*component->root) : component->root;
    return occurrence.SetExternalData(root.get()) && component->is_complete;
  }

  struct Component {
    Ref<ProductOccurrence> root;  // null for a file that can't be loaded, or that refers to itself
    bool is_complete = false;
    bool is_used = false;
  };

  Component& ComponentAt(const std::string& path, double unit) {
    const auto [entry, is_new] = components_.try_emplace(Canonical(path));
    if (!is_new) return entry->second;
    Component& component = entry->second;
    LoadOptions options = options_;
    options.unit = unit;
    const LoadedModel loaded = Read(Source::File(path), options);
    if (!loaded.model) return component;
    component.root = RootOf(*loaded.model, unit);
    component.is_complete = loaded.status == ReadStatus::Read;
    return component;
  }

  // The component as one occurrence, in the unit of the model that refers to it.
  static Ref<ProductOccurrence> RootOf(const ModelFile& model, double unit) {
    Ref<ProductOccurrence> root = model.roots.front();
    const bool other_unit = std::abs(model.unit / unit - 1) > 1e-9;
    if (model.roots.size() == 1 && !other_unit) return root;
    auto container = Make<ProductOccurrence>();
    container->set_name(root->name());
    for (const auto& part : model.roots) container->AddChild(part.get());
    if (other_unit) {
      Frame frame;
      const double factor = model.unit / unit;
      frame.scale = {factor, factor, factor};
      container->location.Reset(new CartesianTransformation(frame));
    }
    return container;
  }

  const LoadOptions& options_;
  ComponentSearch search_;
  std::unordered_set<std::string> missing_;
  std::unordered_map<std::string, Component> components_;  // by path; references stay valid while others are added
};

}  // namespace

LoadedModel Load(const Source& source, const LoadOptions& options) {
  LoadedModel loaded = Loader(source, options).Read(source, options);
  if (loaded.model) Tables().ConvertPictures(true);
  return loaded;
}

}  // namespace kvn::kernel
