// The products of a STEP file, and which of them use which others.
#pragma once

#include <StepBasic_ProductDefinition.hxx>
#include <StepRepr_NextAssemblyUsageOccurrence.hxx>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "kernel/formats/step/step_file.h"

namespace kvn::kernel {

struct StepProduct;

struct StepUse {
  Handle(StepRepr_NextAssemblyUsageOccurrence) entity;
  StepProduct* product = nullptr;
};

struct StepProduct {
  Handle(StepBasic_ProductDefinition) entity;
  std::vector<StepUse> components;
  bool is_component = false;
};

class StepProducts {
 public:
  // Throws when products contain each other, or make a tree that no machine holds.
  explicit StepProducts(const StepFile& file);

  // Those that no other uses.
  std::vector<const StepProduct*> Roots() const;

 private:
  struct TreeSize {
    uint64_t nodes;
    int levels;
  };
  using TreeSizes = std::unordered_map<const StepProduct*, TreeSize>;

  StepProduct& At(const Handle(StepBasic_ProductDefinition)& entity);
  TreeSize Measure(const StepProduct& product, int level, TreeSizes& sizes) const;

  std::vector<std::unique_ptr<StepProduct>> products_;
  std::unordered_map<const Standard_Transient*, StepProduct*> by_entity_;
};

}  // namespace kvn::kernel
