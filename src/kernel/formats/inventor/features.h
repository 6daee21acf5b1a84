// The design history of a part, as the browser lists it.
#pragma once

#include "kernel/features/feature.h"
#include "kernel/formats/inventor/segments.h"
#include "kernel/formats/load_budget.h"

namespace kvn::kernel::inventor {

// Null where there is none.
Ref<FeatureTree> ReadFeatures(const Segment& browser, Quota& nodes);

}  // namespace kvn::kernel::inventor
