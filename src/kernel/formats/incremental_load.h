// Assemblies whose parts come when hosts want to see them.
#pragma once

#include <span>

#include "kernel/formats/load.h"

namespace kvn::kernel {

class ProductOccurrence;

// The tree alone, for hosts that say afterwards which parts they want.
LoadedModel LoadTree(const Source& source, const LoadOptions& options);

// Occurrences of a model get the content that its load left out, or that was unloaded. The source is that of the model.
// Where that fails, the model stays as it was.
ReadStatus LoadContent(const Source& source, const LoadOptions& options, const ModelFile& model,
                       std::span<ProductOccurrence* const> occurrences);

}  // namespace kvn::kernel
