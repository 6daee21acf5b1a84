// Parts and assemblies of NX, formerly Unigraphics. Their bodies are stored as Parasolid transmits them.
#pragma once

#include <optional>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel {

bool IsUnigraphics(const Source& source);
FileInformation DescribeUnigraphics(const Source& source);
void ReadUnigraphics(const Source& source, const LoadOptions& options, ModelFile& model);

// The picture of the model that the file has, as a JPEG file.
std::optional<std::string> UnigraphicsPicture(const Source& source);

constexpr FormatModule kNxModule{.recognises = IsUnigraphics,
                                 .resembles = IsCompoundFile,
                                 .read = ReadUnigraphics,
                                 .describe = DescribeUnigraphics,
                                 .picture = UnigraphicsPicture,
                                 .is_read_in_steps = true};

}  // namespace kvn::kernel
