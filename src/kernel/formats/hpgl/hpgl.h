// HPGL: what pen plotters draw.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsHpgl(const Source& source);
void ReadHpgl(const Source& source, const LoadOptions& options, ModelFile& model);

}  // namespace kvn::kernel
