// Objects as CATIA wrote them until 2008.
#pragma once

#include "kernel/formats/catia/objects.h"

namespace kvn::kernel::catia {

// In their order. Throws Unreadable.
std::vector<Object> ReadOlderObjects(std::string_view container);

}  // namespace kvn::kernel::catia
