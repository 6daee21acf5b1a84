// Parts and assemblies of Inventor: compound files, whose bodies are stored as ACIS keeps them.
#pragma once

#include <optional>
#include <string>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel {

bool IsInventor(const Source& source);
FileInformation DescribeInventor(const Source& source);
void ReadInventor(const Source& source, const LoadOptions& options, ModelFile& model);

std::optional<std::string> InventorPicture(const Source& source);  // of the model, as a PNG file

constexpr FormatModule kInventorModule{.recognises = IsInventor,
                                       .resembles = IsCompoundFile,
                                       .read = ReadInventor,
                                       .describe = DescribeInventor,
                                       .picture = InventorPicture,
                                       .has_features = true};

}  // namespace kvn::kernel
