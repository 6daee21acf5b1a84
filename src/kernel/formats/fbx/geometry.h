// The meshes of an FBX geometry: one for each material that its faces name by a number.
#pragma once

#include "kernel/formats/fbx/file.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

// The number of the material stands where that of the scene belongs.
std::vector<SceneMesh> MeshesOf(const FbxElement& geometry);

}  // namespace kvn::kernel
