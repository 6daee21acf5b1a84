// Dimensions, datums and tolerances that a STEP file states as data, as markups that aren't drawn yet.
#pragma once

#include <StepRepr_ShapeAspect.hxx>
#include <functional>
#include <vector>

#include "kernel/formats/step/step_file.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel {

// What a file states about pieces of a shape. The subject is the product definition that has the shape, or the use of
// one in an assembly.
struct StatedMarkup {
  std::vector<const Standard_Transient*> entities;  // each stands for it
  Ref<Markup> markup;
  std::vector<Handle(StepRepr_ShapeAspect)> about;
  const Standard_Transient* subject;
};
using StatedMarkupSink = std::function<void(const StatedMarkup&)>;

void ReadDimensions(const StepFile& file, const StatedMarkupSink& sink);
void ReadTolerances(const StepFile& file, const StatedMarkupSink& sink);  // datums come first

}  // namespace kvn::kernel
