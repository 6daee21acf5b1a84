// DGN of version 7: drawings and models as elements with whole numbers for coordinates.
#pragma once

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel {

bool IsDgn(const Source& source);  // of version 8 too, which is another format
void ReadDgn(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kDgnModule{.recognises = IsDgn, .resembles = IsCompoundFile, .read = ReadDgn};

}  // namespace kvn::kernel
