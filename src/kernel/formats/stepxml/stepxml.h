// The XML form of STEP assemblies (ISO 10303-242, business object or domain model): products, their uses and
// properties. Their shapes stand in files of their own.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsStepXml(const Source& source);
FileInformation DescribeStepXml(const Source& source);
void ReadStepXml(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kStepXmlModule{
    .recognises = IsStepXml, .read = ReadStepXml, .describe = DescribeStepXml, .is_read_in_steps = true};

}  // namespace kvn::kernel
