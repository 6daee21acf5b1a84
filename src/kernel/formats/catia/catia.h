// Parts and assemblies of CATIA V5, and what it displays of them.
#pragma once

#include <optional>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsCatia(const Source& source);
bool IsCgr(const Source& source);
FileInformation DescribeCatia(const Source& source);
void ReadCatia(const Source& source, const LoadOptions& options, ModelFile& model);

// The picture of the model that the file has, as a JPEG file.
std::optional<std::string> CatiaPicture(const Source& source);

constexpr FormatModule kCatiaModule{.recognises = IsCatia,
                                    .read = ReadCatia,
                                    .describe = DescribeCatia,
                                    .picture = CatiaPicture,
                                    .is_read_in_steps = true};
constexpr FormatModule kCgrModule{
    .recognises = IsCgr, .read = ReadCatia, .describe = DescribeCatia, .picture = CatiaPicture};

}  // namespace kvn::kernel
