// Flat areas that are filled with a colour, or with the lines of a pattern.
#pragma once

#include "kernel/formats/load_budget.h"
#include "kernel/formats/rhino/file.h"
#include "kernel/tessellation/mesh_parameters.h"

namespace kvn::kernel {
class PartDefinition;
}

namespace kvn::kernel::rhino {

constexpr Id kHatch = "0559733B-5332-49d1-A936-0532AC76ADE5"_id;

// An entry of the table of patterns. One without lines is solid; so are gradients, here.
std::pair<int, std::vector<LineFamily>> ReadHatchPattern(Chunk& data);

void AddHatch(Chunk& data, const File& file, uint32_t color, const MeshParameters& parameters, PartDefinition& part,
              Quota& corners);

}  // namespace kvn::kernel::rhino
