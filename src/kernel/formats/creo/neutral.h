// Neutral files: the text that the system writes for others.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel::creo {

void ReadNeutral(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel::creo
