// Building information: the objects of a building, whether they have a shape or not, and how they relate.
#pragma once

#include <string>
#include <vector>

#include "kernel/object/entity.h"

namespace kvn::kernel {

class ProductOccurrence;

// An object or a relationship. There is a kind for each, and no more to tell them apart.
class BimRoot : public Of<Entity, Kind::BimRoot> {
 public:
  explicit BimRoot(Kind kind) : kind_(kind) {}
  Kind kind() const override { return kind_; }

  std::string global_id, description;
  std::string type_name;               // as the file calls it: "IfcWall"
  Weak<ProductOccurrence> occurrence;  // that shows it
  std::string long_name, phase;        // of the project

 private:
  const Kind kind_;
};

class BimRelationship final : public BimRoot {
 public:
  static constexpr Kind kKind = Kind::BimRelationship;
  using BimRoot::BimRoot;

  Ref<BimRoot> relating;
  std::vector<Ref<BimRoot>> related;
};

// The objects and relationships of a model file.
class BimData final : public Of<Entity, Kind::BimData> {
 public:
  std::vector<Ref<BimRoot>> objects;  // the project first
  std::vector<Ref<BimRelationship>> relationships;
};

}  // namespace kvn::kernel
