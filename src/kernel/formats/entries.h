// Files that hold several models: sessions, projects with libraries, parts with configurations.
//
// Readers of such formats run twice: first for what the file holds, then for what the host wants of it. A module hands
// its reader to the function that chooses as its format needs it:
//
//   void ReadCatia4(const Source& source, const LoadOptions& options, ModelFile& model) {
//     ReadFromSession([&](const Choice& choice) { ... fills the model ... }, options.entries, model);
//   }
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "kernel/formats/module.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

class ProductOccurrence;

// What one run of a reader is to load.
struct Choice {
  bool only_structure = false;
  Ref<ProductOccurrence> container;                 // of the occurrences, where the format has such
  std::vector<Ref<ProductOccurrence>> occurrences;  // of those that the first run has found; empty for all
  bool one_configuration = false;
  std::string configuration;  // its name; empty for the one that the file calls active
};
using ChosenRead = std::function<void(const Choice&)>;

// All throw ReadFailure with SeveralModels, and leave the model as the first run made it, when the host has to choose;
// with NoSuchEntry when the file doesn't hold what was named, and with NoModel when it holds nothing. Names are
// compared without regard to case.

// The entries are names of models, which stand side by side.
void ReadFromSession(const ChosenRead& read, const EntryOptions& entries, ModelFile& model);
// The entries lead from a library down to one model.
void ReadFromProject(const ChosenRead& read, const EntryOptions& entries, ModelFile& model);
// The only entry is the name of a configuration.
void ReadConfiguration(const ChosenRead& read, const EntryOptions& entries, ModelFile& model);

}  // namespace kvn::kernel
