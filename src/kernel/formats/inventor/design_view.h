// What the view of an assembly that was active last hides and paints.
#pragma once

#include <map>
#include <vector>

#include "kernel/formats/inventor/segments.h"
#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel::inventor {

// Of components and of what is further down, by the numbers that lead there.
using Changes = std::map<std::vector<uint32_t>, Look>;

Changes ReadChanges(const Segment& views, const Segment& styles);

}  // namespace kvn::kernel::inventor
