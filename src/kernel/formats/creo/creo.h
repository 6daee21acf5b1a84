// Pro/ENGINEER and Creo: neutral files, which they write as text for others.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsProE(const Source& source);  // native files too, which nobody else can read
void ReadProE(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel
