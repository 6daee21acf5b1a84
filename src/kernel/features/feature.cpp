#include "kernel/features/feature.h"

#include "kernel/model/items.h"

namespace kvn::kernel {

Feature::Feature() = default;
Feature::~Feature() = default;
FeatureTree::FeatureTree() = default;
FeatureTree::~FeatureTree() = default;

int32_t Feature::DesignType() const {
  constexpr FeatureType kDesignType{FeatureType::kEnumeration, 1};
  for (const auto& parameter : parameters)
    for (const auto& feature : parameter->features) {
      const auto* const value = std::get_if<int32_t>(&feature->values);
      if (value && feature->type.family == kDesignType.family && feature->type.type == kDesignType.type) return *value;
    }
  return -1;
}

namespace {

void Collect(const std::vector<Ref<FeatureParameter>>& parameters, int32_t type, std::vector<Feature*>& found) {
  for (const auto& parameter : parameters)
    for (const auto& feature : parameter->features) {
      if (feature->DesignType() == type) found.push_back(feature.get());
      Collect(feature->parameters, type, found);
    }
}

}  // namespace

std::vector<Feature*> FeatureTree::FeaturesOfType(int32_t design_type) const {
  std::vector<Feature*> found;
  Collect(parameters, design_type, found);
  return found;
}

}  // namespace kvn::kernel
