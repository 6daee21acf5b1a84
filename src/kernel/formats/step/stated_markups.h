// Dimensions, datums and tolerances that a STEP file states as data, as markups that aren't drawn yet.
#pragma once

#include <vector>

#include "kernel/formats/step/measures.h"
#include "kernel/formats/step/shape_aspects.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel {

// What the readers of annotations have in common.
struct StepPmiSource {
  const StepEntities entities;
  const StepUnits& units;
  const StepMeasures measures{entities, units};
  const StepShapeAspects aspects{entities};

  StepPmiSource(const StepText& text, const StepUnits& units) : entities(text), units(units) {}
  StepPmiSource(const StepPmiSource&) = delete;
};

// What a file states about pieces of a shape.
struct StatedMarkup {
  std::vector<int> records;  // each stands for it
  Ref<Markup> markup;
  std::vector<int> about;  // aspects of a shape
  int subject;             // the product definition that has the shape, or the use of one in an assembly
};

std::vector<StatedMarkup> ReadDimensions(const StepPmiSource& source);
std::vector<StatedMarkup> ReadTolerances(const StepPmiSource& source);  // datums come first

}  // namespace kvn::kernel
