#include "kernel/formats/shared/product_structure.h"

#include <algorithm>

#include "base/report.h"
#include "kernel/formats/component_search.h"
#include "kernel/formats/formats.h"
#include "kernel/model/file_content.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using Product = ProductStructure::Product;
using Use = ProductStructure::Use;

class StructureBuilder {
 public:
  StructureBuilder(std::vector<Product>& products, const Source& source, const LoadOptions& options)
      : products_(products), source_(source), search_(options), definitions_(products.size()) {}

  Ref<ProductOccurrence> Node(Use& use) {
    Define(use.product);
    auto node = Make<ProductOccurrence>();
    const ProductOccurrence& definition = *definitions_[use.product];
    node->SetPrototype(definitions_[use.product].get());
    node->set_name(use.name.empty() ? definition.name() : std::move(use.name));
    if (!use.place.IsIdentity()) node->location.Reset(MakeTransformation(use.place).Release());
    if (!use.attributes.empty()) node->EditAttributes() = std::move(use.attributes);
    if (!use.look.IsPlain()) ApplyLook(*node, use.look);
    if (use.look.color)
      node->EditGraphics().behaviour |= GraphicsBehaviourColorFatherHerit | GraphicsBehaviourTransparencyFatherHerit;
    const Product& product = products_[use.product];
    if (ShowsFile(product) && product.place_of_file.IsIdentity()) Refer(product, *node);
    return node;
  }

  void Finish() const {
    if (passed_over_ > 0)
      Report(Severity::Message, "Files of assemblies that aren't loaded, since their components are listed: " +
                                    std::to_string(passed_over_));
  }

 private:
  static bool ShowsFile(const Product& product) {
    return !product.files.empty() && product.uses.empty() && !product.part && !product.content;
  }

  // The used ones come first: trees may be deeper than the stack of a thread bears.
  void Define(size_t top) {
    if (definitions_[top]) return;
    std::vector<std::pair<size_t, size_t>> path{{top, 0}};
    std::vector<char>& is_open = is_open_;
    is_open.resize(products_.size());
    is_open[top] = true;
    while (!path.empty()) {
      auto& [number, next] = path.back();
      const std::vector<Use>& uses = products_[number].uses;
      if (next < uses.size()) {
        const size_t used = uses[next++].product;
        if (is_open[used]) throw ReadFailure{};  // within itself
        if (definitions_[used]) continue;
        is_open[used] = true;
        path.emplace_back(used, 0);
        continue;
      }
      is_open[number] = false;
      const size_t done = number;
      path.pop_back();
      definitions_[done] = Definition(products_[done]);
    }
  }

  Ref<ProductOccurrence> Definition(Product& product) {
    auto definition = Make<ProductOccurrence>();
    definition->set_name(product.name);
    if (!product.attributes.empty()) definition->EditAttributes() = std::move(product.attributes);
    definition->part = product.part;
    for (Use& use : product.uses) definition->AddChild(Node(use).get());
    if (product.content) {
      auto content = Make<ProductOccurrence>();
      content->set_name(product.name);
      FileContent(*product.content).ShowIn(*content, 1);
      definition->AddChild(content.get());
    }
    passed_over_ += !product.files.empty() && !product.uses.empty();
    if (ShowsFile(product)) Choose(product.files);
    if (ShowsFile(product) && !product.place_of_file.IsIdentity()) {
      auto content = Make<ProductOccurrence>();
      content->set_name(product.name);
      content->location.Reset(MakeTransformation(product.place_of_file).Release());
      Refer(product, *content);
      definition->AddChild(content.get());
    }
    return definition;
  }

  static void Refer(const Product& product, ProductOccurrence& node) {
    node.flags |= ProductExternalReference;
    node.EditInformation().original_file = product.files.front();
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
  ComponentSearch search_;
  std::vector<Ref<ProductOccurrence>> definitions_;  // by product
  std::vector<char> is_open_;
  size_t passed_over_ = 0;
};

}  // namespace

void FillModel(ProductStructure structure, const Source& source, const LoadOptions& options, ModelFile& model) {
  StructureBuilder builder(structure.products, source, options);
  for (Use& root : structure.roots) model.roots.push_back(builder.Node(root));
  builder.Finish();
  if (model.roots.empty()) throw ReadFailure{};
  for (const auto& root : model.roots)
    if (root->name().empty()) root->set_name(source.Title());
}

}  // namespace kvn::kernel
