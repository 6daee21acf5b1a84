// The files that an NX part or assembly refers to.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/load_budget.h"

namespace kvn::kernel::nx {

struct References {
  std::vector<std::string> texts;
  std::vector<std::string> files;  // with their folders, in the order that objects refer to
};

// Those of a section; without a number, those of the last one, which lists the files of the components. Throws
// ReadFailure.
References ReadReferences(std::string_view bytes, LoadBudget& budget, uint32_t section = 0);

// In which the components of older files have their parts.
std::vector<std::string> FilesOfForeign(std::string_view references, LoadBudget& budget);

// Besides the one that the stream is of.
bool NamesOtherParts(std::string_view references, LoadBudget& budget);

// The files that names of components mean: they are called after them, in capital letters, unless somebody renames
// them. Where one name and one file are left over, they belong together.
std::vector<std::string> FilesNamed(const std::vector<std::string>& names, const References& references);

}  // namespace kvn::kernel::nx
