// The products of a file and which of them use which others where: what formats have in common that describe an
// assembly whose shapes stand apart, most of them in files of their own. Writers have the ProductTree.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "kernel/formats/shared/shape_items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_information.h"

namespace kvn::kernel {

struct LoadOptions;
class Source;

struct ProductStructure {
  struct Use {
    size_t product = 0;
    std::string name;     // empty: called as the product
    uint32_t number = 0;  // by which the file calls it in what it says of components further down
    Matrix4x4 place;      // in the product that uses it
    std::vector<Ref<Attribute>> attributes;
    Look look;                                            // goes before that of the product
    bool is_suppressed = false;                           // shows nothing, but is listed
    bool is_flexible = false;                             // its components may stand otherwise than in its file
    std::shared_ptr<const ModellerInformation> specific;  // null: that of the product
  };
  // Stands once, however often it is used.
  struct Product {
    std::string name;
    std::vector<Ref<Attribute>> attributes;
    std::shared_ptr<const ModellerInformation> specific;
    Ref<PartDefinition> part;
    Ref<ModelFile> content;  // of a file that stands within this one
    // As the file calls them; each has all that the product shows. They count where it uses no others: files of
    // assemblies repeat what is listed below these.
    std::vector<std::string> files;
    Matrix4x4 place_of_file;
    bool is_assembly = false;  // all that it uses is listed, be it nothing
    std::vector<Use> uses;
  };

  // The product that a file has: one for all its uses.
  size_t ProductIn(const std::string& file);

  std::optional<double> unit;  // of all places, in millimetres; else that of the model
  std::vector<Product> products;
  std::vector<Use> roots;

 private:
  std::unordered_map<std::string, size_t> in_files_;
};

// Fills the empty model; the files are loaded afterwards, as those of all assemblies. Throws where products contain
// each other.
void FillModel(ProductStructure structure, const Source& source, const LoadOptions& options, ModelFile& model);
// The same for a file that says more of itself than what it uses: the roots come below its occurrence.
void FillOccurrence(ProductStructure structure, const Source& source, const LoadOptions& options,
                    const ModelFile& model, ProductOccurrence& occurrence);

}  // namespace kvn::kernel
