// Parts and assemblies of SolidWorks. Their bodies are stored as Parasolid transmits them.
#pragma once

#include <optional>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel {

bool IsSolidWorks(const Source& source);
FileInformation DescribeSolidWorks(const Source& source);
void ReadSolidWorks(const Source& source, const LoadOptions& options, ModelFile& model);

std::optional<std::string> SolidWorksPicture(const Source& source);  // of the model, as a PNG file

constexpr FormatModule kSolidWorksModule{.recognises = IsSolidWorks,
                                         .resembles = IsCompoundFile,
                                         .read = ReadSolidWorks,
                                         .describe = DescribeSolidWorks,
                                         .picture = SolidWorksPicture,
                                         .has_configurations = true,
                                         .is_read_in_steps = true,
                                         .has_features = true};

}  // namespace kvn::kernel
