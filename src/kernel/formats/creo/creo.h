// Creo, and Pro/ENGINEER before it: parts, assemblies, and the neutral files that they write for others.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsCreo(const Source& source);
FileInformation DescribeCreo(const Source& source);
std::optional<std::string> CreoPicture(const Source& source);
void ReadCreo(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kCreoModule{
    .recognises = IsCreo, .read = ReadCreo, .describe = DescribeCreo, .picture = CreoPicture, .is_read_in_steps = true};

}  // namespace kvn::kernel
