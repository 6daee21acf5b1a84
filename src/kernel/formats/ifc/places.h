// Where the objects of an IFC file stand: within others, at crossings of a grid, or along a curve.
#pragma once

#include "kernel/formats/ifc/curves.h"
#include "kernel/formats/ifc/relations.h"

namespace kvn::kernel {

class IfcPlaces {
 public:
  IfcPlaces(const IfcFile& file, const IfcRelations& relations, double angle_unit)
      : file_(file), relations_(relations), curves_(file, angle_unit) {}

  // The place of one placement, seen from another; 0 is the world.
  Matrix4x4 Within(uint32_t placement, uint32_t father) const;

 private:
  struct Step {
    Matrix4x4 own;
    uint32_t father = 0;
  };
  Step StepOf(const IfcEntity& placement) const;
  Step OnGrid(const IfcValue& crossing, const IfcValue& direction) const;
  Station CrossingOf(const IfcEntity& crossing) const;
  Matrix4x4 Absolute(uint32_t placement) const;

  const IfcFile& file_;
  const IfcRelations& relations_;
  const IfcCurves curves_;
};

}  // namespace kvn::kernel
