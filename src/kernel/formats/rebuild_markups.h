#pragma once

#include "kernel/markup/pmi_options.h"

namespace kvn::kernel {

class ModelFile;

// Gives all markups of the model the look that the host wishes for, those of its drawings too.
void RebuildMarkups(const PmiOptions& options, ModelFile& model);

}  // namespace kvn::kernel
