// 3dm: what a modeller of free forms writes, from its second release on.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsRhino(const Source& source);
FileInformation DescribeRhino(const Source& source);
std::optional<std::string> RhinoPicture(const Source& source);  // of the model, as a BMP file
void ReadRhino(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kRhinoModule{
    .recognises = IsRhino, .read = ReadRhino, .describe = DescribeRhino, .picture = RhinoPicture};

}  // namespace kvn::kernel
