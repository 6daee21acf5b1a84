// Parts and assemblies of Solid Edge: compound files, whose bodies are stored as Parasolid transmits them.
#pragma once

#include <optional>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsSolidEdge(const Source& source);
void ReadSolidEdge(const Source& source, const LoadOptions& options, ModelFile& model);

// The picture of the model that the file has, as a BMP file.
std::optional<std::string> SolidEdgePicture(const Source& source);

}  // namespace kvn::kernel
