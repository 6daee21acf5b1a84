// PLMXML: the structure of assemblies as PLM systems and viewers exchange it, with the parts in files of their own.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsPlmXml(const Source& source);
FileInformation DescribePlmXml(const Source& source);
void ReadPlmXml(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kPlmXmlModule{.recognises = IsPlmXml, .read = ReadPlmXml, .describe = DescribePlmXml};

}  // namespace kvn::kernel
