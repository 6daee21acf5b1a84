// The pieces of a shape that a STEP file speaks about: each has a name of its own, to which dimensions and tolerances
// refer.
#pragma once

#include <StepRepr_ProductDefinitionShape.hxx>
#include <StepRepr_ShapeAspect.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/formats/step/step_file.h"

namespace kvn::kernel {

class StepShapeAspects {
 public:
  explicit StepShapeAspects(const StepFile& file);

  // The faces and edges; for a datum those of its feature, for a group those of its members.
  std::vector<TopoDS_Shape> ShapesOf(const Handle(StepRepr_ShapeAspect)& aspect) const;

  // The product definition, or the use of one in an assembly; null when the file doesn't tell.
  static const Standard_Transient* SubjectOf(const Handle(StepRepr_ShapeAspect)& aspect);
  static const Standard_Transient* SubjectOf(const Handle(StepRepr_ProductDefinitionShape)& shape);

 private:
  using Entity = const Standard_Transient*;

  const StepFile& file_;
  std::unordered_map<Entity, std::vector<Handle(Standard_Transient)>> items_;
  std::unordered_map<Entity, std::vector<Entity>> sources_;  // what an aspect consists of or comes from
};

}  // namespace kvn::kernel
