#include "kernel/formats/entries.h"

#include <algorithm>

#include "base/lower_case.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

bool HoldsSeveralModels(const ModelFile& model) {
  constexpr uint32_t kFormats[] = {0, 2, 19, 22};  // whose files may
  if (!model.modellers.empty() && std::ranges::find(kFormats, model.modellers.front()) == std::end(kFormats))
    return false;
  size_t leaves = 0;
  std::vector<const ProductOccurrence*> open;
  for (const auto& root : model.roots) open.push_back(root.get());
  while (!open.empty() && leaves < 2) {
    const ProductOccurrence* const next = open.back();
    open.pop_back();
    const auto components = next->Components();
    if (components.empty() || next->part) ++leaves;
    else open.insert(open.end(), components.begin(), components.end());
  }
  return leaves > 1;
}

template <class Range>
ProductOccurrence* FindByName(const Range& occurrences, const std::string& name) {
  for (const auto& occurrence : occurrences)
    if (Lower(occurrence->name()) == Lower(name)) return &*occurrence;
  return nullptr;
}

void ReadStructure(const ChosenRead& read) {
  Choice structure;
  structure.only_structure = true;
  read(structure);
}

}  // namespace

void ReadFromSession(const ChosenRead& read, const EntryOptions& entries, ModelFile& model) {
  ReadStructure(read);
  Choice choice;
  if (HoldsSeveralModels(model)) {
    if (entries.names.empty()) throw ReadFailure{ReadStatus::SeveralModels};
    for (const std::string& name : entries.names)
      if (ProductOccurrence* const found = FindByName(model.roots, name)) choice.occurrences.emplace_back(found);
    if (choice.occurrences.empty()) throw ReadFailure{ReadStatus::NoSuchEntry};
  } else {
    if (model.roots.empty()) throw ReadFailure{ReadStatus::NoModel};
    choice.occurrences = {model.roots.front()};
  }
  read(choice);
}

void ReadFromProject(const ChosenRead& read, const EntryOptions& entries, ModelFile& model) {
  if (entries.all) return read({});
  ReadStructure(read);
  if (model.roots.empty()) throw ReadFailure{ReadStatus::NoModel};
  constexpr size_t kLevels = 3;
  Choice choice;
  choice.container = model.roots.front();
  ProductOccurrence* chosen = choice.container.get();
  if (HoldsSeveralModels(model)) {
    if (entries.names.empty()) throw ReadFailure{ReadStatus::SeveralModels};
    for (size_t i = 0; i < std::min(entries.names.size(), kLevels); ++i) {
      chosen = FindByName(chosen->Components(), entries.names[i]);
      if (!chosen) throw ReadFailure{ReadStatus::NoSuchEntry};
    }
  }
  choice.occurrences = {chosen};
  read(choice);
}

void ReadConfiguration(const ChosenRead& read, const EntryOptions& entries, ModelFile& model) {
  Choice choice;
  choice.one_configuration = !entries.all;
  if (!entries.all && entries.names.size() == 1) choice.configuration = entries.names.front();
  read(choice);
  if (entries.all || !choice.configuration.empty()) return;
  if (model.roots.empty()) throw ReadFailure{ReadStatus::NoModel};
  if (HoldsSeveralModels(model)) throw ReadFailure{ReadStatus::SeveralModels};
}

}  // namespace kvn::kernel
