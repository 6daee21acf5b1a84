// Fields that a newer writer has added to entities. The file describes them in small programs, so that older readers
// can pass them by; they stand at the end of their entity, before its user data.
#pragma once

#include "kernel/formats/prc/fields.h"

namespace kvn::kernel::prc {

// The newest version whose fields we know.
inline constexpr uint32_t kKnownVersion = 8137;

void ReadSchemas(In& s);

}  // namespace kvn::kernel::prc
