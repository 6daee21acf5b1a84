// The trace that loads and PRC exports leave beside their file while the host wants it: the model as the kernel holds
// it.
#pragma once

#include <string>

#include "kernel/model/model_file.h"

namespace kvn {

enum class TracedNames { OfEntities, AndOfPrcNodes };

// Does nothing unless tracing is on. Without a model there are only the tables of looks.
void TraceModel(kernel::ModelFile* model, const std::string& file, TracedNames names = TracedNames::OfEntities);

}  // namespace kvn
