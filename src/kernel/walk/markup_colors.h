#pragma once

#include "kernel/graphics/style.h"
#include "kernel/model/model_file.h"

namespace kvn::kernel {

// Draws all markups of the model, with their leaders, in one colour from now on.
void SetMarkupColor(ModelFile& model, Color color);

}  // namespace kvn::kernel
