// Most hosts, and most formats, show what lies in space only. So readers lay there what is drawn flat.
#pragma once

#include "kernel/geometry/vector.h"
#include "kernel/tessellation/mesh_parameters.h"

namespace kvn::kernel {

class DrawingBlock;
class PartDefinition;
class ProductOccurrence;
class Quota;

// For files that are nothing but a drawing. Its node, which knows its layers, gets one more below it for each of them:
// their lines and areas, few items for however many there are, and their texts. Sheets stand side by side. Those with
// views of others stay what they are: all that they show is there already. What there are no corners left for is
// left out.
void ShowDrawingsInSpace(ProductOccurrence& root, const MeshParameters& parameters, Quota& corners);

// For what lies flat in a model. Adds what the block shows; false when that isn't all.
bool AddInSpace(const DrawingBlock& block, const Matrix4x4& placement, const MeshParameters& parameters,
                PartDefinition& part, Quota& corners);

}  // namespace kvn::kernel
