// Parts and assemblies of Inventor: compound files, whose bodies are stored as ACIS keeps them.
#pragma once

#include <optional>
#include <string>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

void ReadInventor(const Source& source, const LoadOptions& options, ModelFile& model);

std::optional<std::string> InventorPicture(const Source& source);  // of the model, as a PNG file
std::string InventorVersion(const Source& source);                 // of the program that saved it

}  // namespace kvn::kernel
