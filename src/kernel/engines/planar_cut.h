// What is left of bodies when a surface made of planes cuts a part away.
#pragma once

#include "kernel/engines/placed_mesh.h"
#include "kernel/engines/view_profile.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

struct CutPiece {
  Ref<RepresentationItem> item;  // new, in the coordinates of the model
  RepresentationItem* source;
};

// Closed bodies stay closed: exact ones as well as meshes. Colours stay on their faces. What is cut away as a whole
// leaves no piece. Throws GeometryError when the profile is none, or a body can't be cut.
std::vector<CutPiece> CutAlong(const CutProfile& profile, const std::vector<PlacedBody>& bodies,
                               ProgressScope& progress, int32_t units);

}  // namespace kvn::kernel
