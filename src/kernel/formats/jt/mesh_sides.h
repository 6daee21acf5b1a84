// Some files have the triangles of each face as its surface looks, wherever the body lies: then some look into it.
#pragma once

#include "kernel/formats/scene/scene.h"

namespace kvn::kernel::jt {

// The meshes are faces of a body. What they enclose comes to lie behind all of them; others stay as they are.
void LetFacesLookOut(std::vector<SceneMesh>& faces);

}  // namespace kvn::kernel::jt
