// The files that an assembly consists of: listed, and exchanged for others.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "kernel/model/model_file.h"

namespace kvn::kernel {

struct AssemblyFiles {
  std::set<std::string> parts, assemblies, missing;  // none stands in two of them
};
// Whether the system that made the file calls it a part, not an assembly; some don't tell.
bool IsPartFile(uint32_t modeller, const std::string& file);
// Empty for a model that was read from no file.
AssemblyFiles FilesOf(const ModelFile& model);

// The occurrences that stand for a part file of its own, in the order of the tree.
struct PartPlace {
  ProductOccurrence* occurrence;
  std::string file;
};
std::vector<PartPlace> PartPlacesOf(const ModelFile& model);

// The occurrence shows the content of the other model from now on. False when that is empty. The views of the replaced
// root, when one is given, and those of its new content are marked as removed.
bool ShowInstead(ProductOccurrence& occurrence, const ModelFile& other,
                 const ProductOccurrence* replaced_root = nullptr);

}  // namespace kvn::kernel
