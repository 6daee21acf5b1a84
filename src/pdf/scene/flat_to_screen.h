// Markups that stay at their place on the screen while the scene turns.
#pragma once

#include <string>

#include "kernel/model/model_file.h"

namespace kvn::pdf {

// The script for the scene of the model; empty when it has no such markup.
std::string FlatToScreenScript(const kernel::ModelFile& model);

}  // namespace kvn::pdf
