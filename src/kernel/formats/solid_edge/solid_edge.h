// Parts and assemblies of Solid Edge: compound files, whose bodies are stored as Parasolid transmits them.
#pragma once

#include <optional>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel {

bool IsSolidEdge(const Source& source);
FileInformation DescribeSolidEdge(const Source& source);
void ReadSolidEdge(const Source& source, const LoadOptions& options, ModelFile& model);

// The picture of the model that the file has, as a BMP file.
std::optional<std::string> SolidEdgePicture(const Source& source);

constexpr FormatModule kSolidEdgeModule{.recognises = IsSolidEdge,
                                        .resembles = IsCompoundFile,
                                        .read = ReadSolidEdge,
                                        .describe = DescribeSolidEdge,
                                        .picture = SolidEdgePicture,
                                        .is_read_in_steps = true,
                                        .has_features = true};

}  // namespace kvn::kernel
