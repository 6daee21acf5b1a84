// Joins bodies along borders that lie on each other. What closes becomes a solid.
//
// Sewn all at once, bodies that touch would exchange faces. So closed bodies stay out, open ones are sewn by themselves
// first, then with those of the same name, and only what is still open goes into a common run.
#pragma once

#include "base/progress.h"
#include "kernel/engines/model_change.h"

namespace kvn::kernel {

struct SewingOptions {
  double tolerance = 0;       // in the units of the bodies
  bool non_manifold = false;  // also where more than two faces meet
};

// Throws Interrupted when the host wants it to stop. The bodies stay as they are in any case.
NewBodies Sew(const std::vector<BrepModel*>& items, const SewingOptions& options, ProgressScope& progress,
              int32_t units);

}  // namespace kvn::kernel
