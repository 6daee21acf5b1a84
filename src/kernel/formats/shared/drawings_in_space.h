// Most hosts, and most formats, show what lies in space only. So a model that is nothing but a drawing lies there too.
#pragma once

#include "kernel/tessellation/mesh_parameters.h"

namespace kvn::kernel {

class ModelFile;

// Gives such a model a node for each layer: its lines and areas, few items for however many there are, and its texts.
// Sheets stand side by side. Those with views of others stay what they are: all that they show is there already.
void ShowDrawingsInSpace(ModelFile& model, const MeshParameters& parameters);

}  // namespace kvn::kernel
