/*
 * Walks from an assembly down through what it uses and loads the parts that are stored inside
 * assembly files. Each step of the walk carries the streams of the file that its user has, as that
 * is where ReadOwn looks for a part. Assembly files further down are opened only if they have such
 * parts, either from within their user's file or through the component search, and are kept until
 * the walk ends.
 */
#include "kernel/formats/solidworks/own_parts.h"

#include <algorithm>
#include <memory>

#include "base/files.h"
#include "kernel/formats/component_search.h"
#include "kernel/formats/solidworks/solidworks.h"
#include "kernel/model/model_file.h"

namespace kvn::kernel::solidworks {
namespace {

using Product = ProductStructure::Product;

// Parts and assemblies that one assembly alone has are files within its own: "Part2^Assembly.sldprt".
PathParts PathOf(const Product& product) {
  return SplitPath(product.files.empty() ? std::string() : product.files.front());
}
bool IsOwn(const Product& product) { return PathOf(product).name.find('^') != std::string::npos; }

std::optional<std::string> ReadOwn(const Product& product, Streams* around) {
  const std::string name = PathOf(product).name;
  // "Part2^Assembly" is looked up as "VirtualComp/Part2". Without the file of its user there is
  // nothing to look in.
  return around && IsOwn(product) ? around->Read("VirtualComp/" + name.substr(0, name.find('^'))) : std::nullopt;
}

class OwnParts {
 public:
  OwnParts(std::vector<Product>& products, const Source& source, const LoadOptions& options, Streams& streams)
      : products_(products), source_(source), options_(options), streams_(streams), search_(options, source.path()) {}

  void Read(size_t assembly) {
    std::vector<std::pair<size_t, Streams*>> open{{assembly, nullptr}};  // each with the file that its user has
    std::vector<bool> is_known(products_.size());
    while (!open.empty()) {
      // This is a copy, since the entry goes away with the next line.
      const auto [number, around] = open.back();
      open.pop_back();
      Product& product = products_[number];
      if (!product.is_assembly && !product.content) product.content = ContentOf(product, around);
      Streams* const within = number == assembly ? &streams_ : Open(product, around);
      for (const ProductStructure::Use& use : product.uses) {
        // A product is queued from its first use that isn't suppressed and not again, so that
        // shared ones aren't read twice and assemblies that use each other come to an end.
        if (use.is_suppressed || is_known[use.product]) continue;
        is_known[use.product] = true;
        open.emplace_back(use.product, within);
      }
    }
  }

 private:
  struct File {
    explicit File(Source file) : source(std::move(file)), streams(source) {}
    // Declared before the streams, which are made from this member and not from the argument that
    // was moved away.
    const Source source;
    Streams streams;
  };

  // Null where nobody needs the file, or it can't be had.
  Streams* Open(const Product& assembly, Streams* around) {
    const auto is_own = [&](const ProductStructure::Use& use) {
      return !use.is_suppressed && IsOwn(products_[use.product]);
    };
    // Spares opening a file that has no parts of its own in use; what it uses then has null as the
    // file around it.
    if (std::ranges::none_of(assembly.uses, is_own)) return nullptr;
    std::optional<Source> file = FileOf(assembly, around);
    // Each File has its own allocation, so that pointers to its streams hold while the list grows.
    return file ? &files_.emplace_back(std::make_unique<File>(std::move(*file)))->streams : nullptr;
  }

  std::optional<Source> FileOf(const Product& assembly, Streams* around) {
    if (IsOwn(assembly)) {
      auto content = ReadOwn(assembly, around);
      return content ? std::optional(source_.Piece(PathOf(assembly).name, std::move(*content))) : std::nullopt;
    }
    if (assembly.files.empty()) return {};
    const auto path = search_.Find(assembly.files.front(), source_.path());
    return path ? std::optional(source_.Another(*path)) : std::nullopt;
  }

  // Null for others, and for those that can't be read.
  Ref<ModelFile> ContentOf(const Product& product, Streams* around) const try {
    const PathParts path = PathOf(product);
    // What came from another system ("plate.step.SLDPRT") is here, however far down it is used.
    auto file = streams_.Read("ImportedComp/" + path.name + path.extension);
    if (!file) file = ReadOwn(product, around);
    if (!file) return nullptr;
    LoadOptions options = options_;
    // Only the configuration that this product stands for is loaded. The product has to have
    // SolidWorksInformation here.
    options.entries = {std::get<SolidWorksInformation>(*product.specific).configuration_name};
    options.all_entries = false;
    auto model = Make<ModelFile>();
    const Source source = source_.Piece(path.name + ".sldprt", std::move(*file));
    if (Streams(source).Read("swXmlContents/COMPINSTANCETREE")) return nullptr;  // no end of assemblies in each other
    ReadSolidWorks(source, options, *model);
    return model;
  } catch (const ReadFailure&) {
    return nullptr;
  }

  std::vector<Product>& products_;
  const Source& source_;
  const LoadOptions& options_;
  Streams& streams_;
  ComponentSearch search_;
  std::vector<std::unique_ptr<File>> files_;
};

}  // namespace

void ReadOwnParts(std::vector<Product>& products, size_t assembly, const Source& source, const LoadOptions& options,
                  Streams& streams) {
  OwnParts(products, source, options, streams).Read(assembly);
}

}  // namespace kvn::kernel::solidworks
