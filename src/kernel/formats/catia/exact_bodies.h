// The exact bodies of a part: those behind what is displayed, and hidden ones.
#pragma once

#include <optional>
#include <unordered_map>

#include "kernel/formats/catia/displayed.h"
#include "kernel/formats/catia/features.h"
#include "kernel/formats/catia/file.h"
#include "kernel/formats/catia/modeller_bodies.h"
#include "kernel/formats/catia/outline.h"

namespace kvn::kernel::catia {

class ExactBodies {
 public:
  // The part has to outlive it. The geometry is that beside its scene, if there is any.
  ExactBodies(const File& part, std::string geometry);

  // Null where there is none: then the mesh is better.
  Ref<BrepModel> BodyOf(const DisplayedBody& displayed);
  Ref<BrepModel> BodyOf(const Features::HiddenBody& hidden);
  void ReportLosses() const;

 private:
  ModelledBodies& Modeller();
  Ref<BrepModel> Modelled(const DisplayedBody& displayed, const Outline& outline);
  Ref<BrepModel> Outlined(const DisplayedBody& displayed, const Outline& outline);
  const std::string& GeometryBeside(const DisplayedBody& displayed) const;

  const File& part_;
  const std::string geometry_;
  std::optional<ModelledBodies> modeller_;                         // once somebody needs it
  std::optional<std::unordered_map<uint32_t, uint32_t>> results_;  // of features
  Losses losses_, hidden_losses_;
};

}  // namespace kvn::kernel::catia
