// Values with their units, as the records of a STEP file state them, and placements.
#pragma once

#include <optional>

#include "kernel/formats/step/entities.h"
#include "kernel/formats/step/step_units.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class StepMeasures {
 public:
  StepMeasures(const StepEntities& entities, const StepUnits& units) : entities_(entities), units_(units) {}

  // Lengths in the unit of the model, angles in degrees, anything else as it is. Nothing for what is no measure.
  std::optional<double> ValueOf(int record) const;

 private:
  const StepEntities& entities_;
  const StepUnits& units_;
};

// Lengths are multiplied by the unit.
Vec3 PointOf(const StepText& text, int point, double unit);
Placement PlacementOf(const StepText& text, int axes, double unit);

}  // namespace kvn::kernel
