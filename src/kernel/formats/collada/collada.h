// COLLADA, alone or packed together with its pictures and a description of the place on the globe.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsDae(const Source& source);
FileInformation DescribeDae(const Source& source);
void ReadDae(const Source& source, const LoadOptions& options, ModelFile& model);

bool IsKmz(const Source& source);
void ReadKmz(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kKmzModule{.recognises = IsKmz, .read = ReadKmz};
constexpr FormatModule kColladaModule{.recognises = IsDae, .read = ReadDae, .describe = DescribeDae};

}  // namespace kvn::kernel
