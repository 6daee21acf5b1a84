// Annotations with their meanings, and saved views, as records of a STEP file (AP242).
#pragma once

#include <map>

#include "kernel/formats/step/meaning_writer.h"
#include "kernel/markup/view.h"

namespace kvn::kernel {

class StepPmiWriter {
 public:
  StepPmiWriter(StepRecords& out, StepShapeWriter& shapes, const StepPmiContext& context)
      : out_(out), shapes_(shapes), context_(context) {}

  static bool HasPmi(const ProductTree::Product& product);
  // The bodies of the product are written already: the shape is its property, the representation has the bodies.
  void Write(const ProductTree::Product& product, StepRecord shape, StepRecord representation);

 private:
  using Callouts = std::map<const Markup*, StepRecord>;

  StepRecord Draw(const Markup& markup, const Matrix4x4& placement);
  StepRecord WritePlane(const Markup& markup, StepRecord callout, const Matrix4x4& placement);
  StepRecord StyleOf(const Color& color);
  void WriteText(const std::vector<std::string>& lines, StepRecord callout, StepRecord model);
  StepRecord Write(const View& view, const Callouts& callouts, const Matrix4x4& placement);
  StepRecord Write(const Camera& camera, const SceneDisplayParameters& scene, const std::string& name,
                   const Matrix4x4& placement);

  StepRecords& out_;
  StepShapeWriter& shapes_;
  const StepPmiContext context_;
  std::map<std::array<float, 3>, StepRecord> styles_;
};

}  // namespace kvn::kernel
