// What product occurrences show: geometry, annotations, views and drawings. Occurrences share it.
#pragma once

#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/object/entity.h"

namespace kvn::kernel {

class AnnotationEntity;
class DrawingModel;
class FeatureTree;
class RepresentationItem;
class View;

class PartDefinition final : public Of<GraphicEntity, Kind::PartDefinition> {
 public:
  PartDefinition();
  PartDefinition(const PartDefinition&);  // shares what the other holds
  ~PartDefinition() override;

  // Around the items when the part was read from a file, measured on first need; else what hosts gave.
  const Box& BoundingBox();

  Box box;
  bool needs_box = false;  // readers leave the measuring to the first who asks
  std::vector<Ref<RepresentationItem>> items;
  std::vector<Ref<AnnotationEntity>> annotations;
  std::vector<Ref<View>> views;
  std::vector<Ref<DrawingModel>> drawings;
  std::vector<Ref<FeatureTree>> feature_trees;
  bool marked = false;
};

}  // namespace kvn::kernel
