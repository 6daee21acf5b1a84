// The exact bodies behind what is displayed. Where one of their faces can't be had, the mesh is better.
#pragma once

#include <optional>

#include "kernel/formats/catia/exact_surfaces.h"
#include "kernel/formats/catia/file.h"

namespace kvn::kernel::catia {

class ExactBodies {
 public:
  // The part has to outlive it. The geometry is that beside its scene, if there is any.
  ExactBodies(const File& part, std::string geometry);

  // Null where there is none.
  Ref<BrepModel> BodyOf(const DisplayedBody& displayed);
  void ReportLosses() const;

 private:
  Ref<BrepModel> Whole(const DisplayedBody& displayed);

  const File& part_;
  const std::string geometry_;
  std::optional<ExactSurfaces> surfaces_;  // once somebody needs them
  Losses losses_;
};

}  // namespace kvn::kernel::catia
