// Pro/ENGINEER and Creo: neutral files, which they write as text for others.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsCreo(const Source& source);  // native files too, which nobody else can read
FileInformation DescribeCreo(const Source& source);
void ReadCreo(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kCreoModule{
    .recognises = IsCreo, .read = ReadCreo, .describe = DescribeCreo, .is_read_in_steps = true};

}  // namespace kvn::kernel
