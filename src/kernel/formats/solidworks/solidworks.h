// Parts and assemblies of SolidWorks. Their bodies are stored as Parasolid transmits them.
#pragma once

#include <optional>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsSolidWorks(const Source& source);  // old files tell little by their content
void ReadSolidWorks(const Source& source, const LoadOptions& options, ModelFile& model);

std::optional<std::string> SolidWorksPicture(const Source& source);  // of the model, as a PNG file
std::string SolidWorksVersion(const Source& source);                 // the year of the program that saved it

}  // namespace kvn::kernel
