// What hosts see of the flags of an occurrence.
#pragma once

#include "kernel/model/product_occurrence.h"

namespace kvn {

inline constexpr uint32_t kHiddenProductFlags = 0x1ea0;

inline uint32_t FlagsForHost(const kernel::ProductOccurrence& occurrence) {
  return occurrence.flags & ~kHiddenProductFlags;
}

}  // namespace kvn
