// Parts and assemblies of NX, formerly Unigraphics. Their bodies are stored as Parasolid transmits them.
#pragma once

#include <optional>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel {

bool IsNx(const Source& source);
FileInformation DescribeNx(const Source& source);
void ReadNx(const Source& source, const LoadOptions& options, ModelFile& model);

// The picture of the model that the file has, as a JPEG file.
std::optional<std::string> NxPicture(const Source& source);

constexpr FormatModule kNxModule{.recognises = IsNx,
                                 .resembles = IsCompoundFile,
                                 .read = ReadNx,
                                 .describe = DescribeNx,
                                 .picture = NxPicture,
                                 .is_read_in_steps = true,
                                 .has_features = true};

}  // namespace kvn::kernel
