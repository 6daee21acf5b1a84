// The lines that a STEP file draws for its annotations.
#pragma once

#include <STEPConstruct_Styles.hxx>
#include <StepVisual_DraughtingCallout.hxx>
#include <StepVisual_StyledItem.hxx>
#include <unordered_map>

#include "kernel/formats/step/step_file.h"
#include "kernel/markup/markup.h"
#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

class StepDrawings {
 public:
  StepDrawings(const StepFile& file, const PmiOptions& options);

  // All that a callout or a single annotation shows. Null when that is nothing.
  Ref<TessellationMarkup> DrawingOf(const Handle(StepRepr_RepresentationItem)& annotation) const;

  // As far as the annotation names it: "general note", "linear dimension", "flatness".
  static MarkupType TypeOf(const Handle(StepRepr_RepresentationItem)& annotation);

  // What a callout consists of; an annotation alone is its own only one.
  static std::vector<Handle(StepVisual_StyledItem)> AnnotationsOf(
      const Handle(StepRepr_RepresentationItem)& annotation);

 private:
  Color ColorOf(const Handle(StepVisual_StyledItem)& annotation) const;

  const PmiOptions& options_;
  std::unordered_map<int, Matrix4x4> placements_;  // of sets that are moved, by number
  const STEPConstruct_Styles styles_;
};

}  // namespace kvn::kernel
