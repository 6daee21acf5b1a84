// Pro/ENGINEER and Creo: neutral files, which they write as text for others.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsProE(const Source& source);  // native files too, which nobody else can read
FileInformation DescribeProE(const Source& source);
void ReadProE(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kCreoModule{
    .recognises = IsProE, .read = ReadProE, .describe = DescribeProE, .is_read_in_steps = true};

}  // namespace kvn::kernel
