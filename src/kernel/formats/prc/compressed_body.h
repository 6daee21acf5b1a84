// Bodies stored to a tolerance, without what can be deduced. Other writers make them; we only read them.
#pragma once

#include "kernel/formats/prc/geometry.h"

namespace kvn::kernel::prc {

constexpr bool IsCompressedBody(uint32_t code) { return code == 155 || code == 156; }

// The type code has been read.
Ref<Body> ReadCompressedBody(In& s, uint32_t code);

}  // namespace kvn::kernel::prc
