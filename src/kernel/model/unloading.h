// What occurrences show can be taken out and put back: hosts of large assemblies keep only what they look at.
#pragma once

#include <span>
#include <unordered_map>

#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

class ModelFile;

bool ShowsSomething(const ProductOccurrence& occurrence);

// The tree stays, with all that it says of its occurrences; those without children lose what they show. Bodies that
// stand in an assembly itself stay, since nobody can ask for them again.
void DropContent(ProductOccurrence& occurrence);

// The same for some occurrences of a model, and for what only their prototypes still hold of it.
void DropContent(ModelFile& model, std::span<ProductOccurrence* const> occurrences);
void DropContent(ModelFile& model);  // for all of them

// The occurrence shows what the other one shows, in place of its own content.
void ShowSame(const ProductOccurrence& other, ProductOccurrence& occurrence);

// A tree and the same tree as its file has it, read anew.
class Counterparts {
 public:
  Counterparts(const ProductOccurrence& top, Ref<ProductOccurrence> read);

  // The occurrence shows what it shows in the file. False where the file has another tree by now.
  bool Restore(ProductOccurrence& occurrence) const;

 private:
  const Ref<ProductOccurrence> read_;
  std::unordered_map<const ProductOccurrence*, const ProductOccurrence*> counterparts_;
  // What others of the tree still show: definitions, and files within the file, both by those in the tree read.
  std::unordered_map<const ProductOccurrence*, ProductOccurrence*> definitions_, contents_;
};

}  // namespace kvn::kernel
