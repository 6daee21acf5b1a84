// The design history of a part or an assembly, as its source system recorded it.
//
// A tree has parameters, a parameter groups features, and a feature may have parameters of its own. The numbers are
// those of the source systems; data/feature-vocabulary.tsv says what they mean.
#pragma once

#include <string>
#include <variant>
#include <vector>

#include "kernel/model/references.h"

namespace kvn::kernel {

class FeatureParameter;
class RepresentationItem;

// What a feature is.
struct FeatureType {
  // Families: features of designers, by their words; named values, by what they tell of; numbers, by what they measure.
  static constexpr uint16_t kDesign = 1, kEnumeration = 3, kNumber = 5;

  uint16_t family = 0, type = 0;
  uint8_t sub_kind = 0;
  bool operator==(const FeatureType&) const = default;
};

class Feature final : public Of<GraphicEntity, Kind::Feature> {
 public:
  Feature();
  ~Feature() override;

  // The type of the feature as its own parameters name it ("hole", "fillet"); -1 when they don't.
  int32_t DesignType() const;

  FeatureType type;
  std::string type_text;  // as the source system calls it
  std::vector<Ref<FeatureParameter>> parameters;
  std::vector<Ref<FeatureLinkedItem>> linked_items;
  // Whole numbers, numbers, texts, or one value of an enumeration; most features have none.
  std::variant<std::monostate, std::vector<int32_t>, std::vector<double>, std::vector<std::string>, int32_t> values;
  std::vector<Target> geometry;  // what the feature made
  bool geometry_status = false;
};

class FeatureParameter final : public Of<Entity, Kind::FeatureParameter> {
 public:
  enum Type : uint32_t { Definition = 5, Container = 6, Data = 8 };

  uint32_t type = 0;  // 1 to 8
  std::vector<Ref<Feature>> features;
};

class FeatureTree final : public Of<Entity, Kind::FeatureTree> {
 public:
  FeatureTree();
  ~FeatureTree() override;

  // The features with this design type, from the top down.
  std::vector<Feature*> FeaturesOfType(int32_t design_type) const;

  std::vector<Ref<FeatureParameter>> parameters;
  std::vector<Ref<RepresentationItem>> internal_geometry;  // that the history needs and the part doesn't show
  std::vector<Target> others;
};

}  // namespace kvn::kernel
