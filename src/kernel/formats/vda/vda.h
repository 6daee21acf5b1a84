// VDA-FS (DIN 66301): points, curves, surfaces and faces, as piecewise polynomials.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsVda(const Source& source);
FileInformation DescribeVda(const Source& source);
void ReadVda(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kVdaModule{.recognises = IsVda, .read = ReadVda, .describe = DescribeVda};

}  // namespace kvn::kernel
