#include "kernel/formats/shared/product_structure.h"

#include <algorithm>

#include "base/files.h"
#include "base/report.h"
#include "kernel/formats/component_search.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/model/constraint.h"
#include "kernel/model/file_content.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using Product = ProductStructure::Product;
using Use = ProductStructure::Use;

class StructureBuilder {
 public:
  StructureBuilder(ProductStructure& structure, const Source& source, const LoadOptions& options, double unit)
      : products_(structure.products),
        source_(source),
        nodes_(source.budget().nodes),
        unit_(unit),
        scale_(structure.unit.value_or(unit) / unit),
        search_(options),
        definitions_(products_.size()),
        is_open_(products_.size()) {}

  Ref<ProductOccurrence> Node(Use& use) {
    nodes_.Take(1);
    const Product& product = products_[use.product];
    auto node = NodeAt(use.place, use.name.empty() ? product.name : std::move(use.name));
    if (!use.attributes.empty()) node->EditAttributes() = std::move(use.attributes);
    ImposeLook(*node, use.look);
    if (const auto& specific = use.specific ? use.specific : product.specific)
      node->EditInformation().specific = specific;
    if (use.number) node->set_ids(use.number, 0);
    if (use.is_flexible) node->flags |= ProductFlexible;
    if (use.is_suppressed) node->flags |= ProductSuppressed;
    else Show(use.product, *node);
    TakeCopy(node->name(), source_.budget());
    if (!product.files.empty() && product.place_of_file.IsIdentity()) {
      TakeCopy(product.files.front(), source_.budget());
      node->EditInformation().original_file = product.files.front();
    }
    return node;
  }

  void AddUse(Use& use, ProductOccurrence& father) {
    const Ref<ProductOccurrence> node = Node(use);
    father.AddChild(node.get());
    if (!use.is_flexible) return;
    const auto link = Make<ConstraintLinkedItem>();
    link->occurrence = node.get();
    father.flexible_components.push_back(link);
  }

  void Finish() const {
    if (passed_over_ > 0)
      Report(Severity::Message, "Files of assemblies that aren't loaded, since their components are listed: " +
                                    std::to_string(passed_over_));
  }

 private:
  static bool HasOthers(const Product& product) { return !product.uses.empty() || product.part; }
  static bool ShowsFile(const Product& product) {
    return !product.files.empty() && !HasOthers(product) && !product.content && !product.is_assembly;
  }

  Ref<ProductOccurrence> NodeAt(Matrix4x4 place, std::string name) const {
    auto node = Make<ProductOccurrence>();
    node->set_name(std::move(name));
    for (const int i : {12, 13, 14}) place.m[i] *= scale_;
    if (!place.IsIdentity()) node->location.Reset(MakeTransformation(place).Release());
    return node;
  }

  // Files, and what stands for them, hang on the node itself: that is where hosts look for them.
  void Show(size_t number, ProductOccurrence& node) {
    Define(number);
    const Product& product = products_[number];
    node.SetPrototype(definitions_[number].get());
    if (ShowsFile(product) && product.place_of_file.IsIdentity()) node.flags |= ProductExternalReference;
    if (product.content && !HasOthers(product)) ShowContent(number, node);
  }
  void ShowContent(size_t number, ProductOccurrence& node) {
    contents_.try_emplace(number, *products_[number].content).first->second.ShowIn(node, unit_);
  }

  // The used ones come first: trees may be deeper than the stack of a thread bears.
  void Define(size_t top) {
    if (definitions_[top]) return;
    std::vector<std::pair<size_t, size_t>> path{{top, 0}};
    is_open_[top] = true;
    while (!path.empty()) {
      auto& [number, next] = path.back();
      const std::vector<Use>& uses = products_[number].uses;
      if (next < uses.size()) {
        const Use& use = uses[next++];
        if (use.is_suppressed) continue;
        if (is_open_[use.product]) throw ReadFailure{};  // within itself
        if (definitions_[use.product]) continue;
        is_open_[use.product] = true;
        path.emplace_back(use.product, 0);
        continue;
      }
      is_open_[number] = false;
      const size_t done = number;
      path.pop_back();
      definitions_[done] = Definition(done);
    }
  }

  Ref<ProductOccurrence> Definition(size_t number) {
    Product& product = products_[number];
    auto definition = NodeAt({}, product.name);
    if (!product.attributes.empty()) definition->EditAttributes() = std::move(product.attributes);
    definition->part = product.part;
    for (Use& use : product.uses) AddUse(use, *definition);
    if (product.content && HasOthers(product)) {
      const Ref<ProductOccurrence> content = NodeAt({}, product.name);
      ShowContent(number, *content);
      definition->AddChild(content.get());
    }
    passed_over_ += !product.files.empty() && !product.uses.empty() && !product.is_assembly;
    if (ShowsFile(product)) Choose(product.files);
    if (ShowsFile(product) && !product.place_of_file.IsIdentity()) {
      const Ref<ProductOccurrence> content = NodeAt(product.place_of_file, product.name);
      content->flags |= ProductExternalReference;
      content->EditInformation().original_file = product.files.front();
      definition->AddChild(content.get());
    }
    return definition;
  }

  // The first that is there and can be read comes to the front. When there is none, the host hears of the first.
  void Choose(std::vector<std::string>& files) {
    if (files.size() == 1) return;
    const auto can_be_read = [&](const std::string& file) {
      const auto path = search_.Find(file, source_.path());
      const Format* const format = path ? FindFormat(Source::File(*path)) : nullptr;
      return format && format->read;
    };
    const auto chosen = std::ranges::find_if(files, can_be_read);
    if (chosen != files.end()) std::swap(files.front(), *chosen);
  }

  std::vector<Product>& products_;
  const Source& source_;
  Quota nodes_;                // that are still to be counted at all their places
  const double unit_, scale_;  // of the model; from the places to it
  ComponentSearch search_;
  std::vector<Ref<ProductOccurrence>> definitions_;  // by product
  std::vector<bool> is_open_;                        // its uses are being defined
  std::unordered_map<size_t, FileContent> contents_;
  size_t passed_over_ = 0;
};

}  // namespace

size_t ProductStructure::ProductIn(const std::string& file) {
  const auto [known, is_new] = in_files_.try_emplace(file, products.size());
  if (is_new) {
    Product& product = products.emplace_back();
    product.name = SplitPath(file).name;
    product.files = {file};
  }
  return known->second;
}

void FillModel(ProductStructure structure, const Source& source, const LoadOptions& options, ModelFile& model) {
  StructureBuilder builder(structure, source, options, model.unit);
  for (Use& root : structure.roots) model.roots.push_back(builder.Node(root));
  builder.Finish();
  if (model.roots.empty()) throw ReadFailure{};
  for (const auto& root : model.roots)
    if (root->name().empty()) root->set_name(source.Title());
}

void FillOccurrence(ProductStructure structure, const Source& source, const LoadOptions& options,
                    const ModelFile& model, ProductOccurrence& occurrence) {
  StructureBuilder builder(structure, source, options, model.unit);
  for (Use& root : structure.roots) builder.AddUse(root, occurrence);
  builder.Finish();
}

}  // namespace kvn::kernel
