#include "kernel/features/design.h"

#include <algorithm>

namespace kvn::kernel {
namespace {

std::vector<Ref<Feature>>& ListOf(std::vector<Ref<FeatureParameter>>& holder, FeatureParameter::Type type) {
  auto list = std::ranges::find(holder, type, [](const auto& parameter) { return parameter->type; });
  if (list == holder.end()) {
    list = holder.insert(list, Make<FeatureParameter>());
    (*list)->type = type;
  }
  return (*list)->features;
}

void AddWord(Feature& feature, uint16_t kind, const char* text, int32_t value) {
  auto word = Make<Feature>();
  word->type = {FeatureType::kEnumeration, kind};
  word->type_text = text;
  word->values = value;
  ListOf(feature.parameters, FeatureParameter::Definition).push_back(std::move(word));
}

}  // namespace

Ref<Feature> MakeFeature(DesignType type, const std::string& name, const std::string& type_text) {
  constexpr uint16_t kKind = 1;
  auto feature = Make<Feature>();
  feature->set_name(name);
  feature->type = {FeatureType::kDesign, static_cast<uint16_t>(type)};
  feature->type_text = type_text.empty() ? "Feature" : type_text;
  AddWord(*feature, kKind, "Type", static_cast<int32_t>(type));
  return feature;
}

void MarkAsCut(Feature& feature) {
  constexpr uint16_t kKind = 2;
  AddWord(feature, kKind, "Cut", 1);
}

void Suppress(Feature& feature) { feature.EditGraphics().behaviour = GraphicsBehaviourRemoved; }

void AddDimension(Feature& feature, DimensionType type, const std::string& name, double value) {
  auto dimension = Make<Feature>();
  dimension->set_name(name);
  dimension->type = {FeatureType::kNumber, static_cast<uint16_t>(type)};
  dimension->type_text = "Dimension";
  dimension->values = std::vector<double>{value};
  ListOf(feature.parameters, FeatureParameter::Data).push_back(std::move(dimension));
}

void AddFeature(std::vector<Ref<FeatureParameter>>& holder, Ref<Feature> feature) {
  ListOf(holder, FeatureParameter::Container).push_back(std::move(feature));
}

}  // namespace kvn::kernel
