// The meshes of a COLLADA geometry.
#pragma once

#include <functional>

#include "kernel/formats/collada/document.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

// Maps a material's symbol in the file to its index in the scene.
using ColladaMaterials = std::function<uint32_t(std::string_view symbol)>;

std::vector<SceneMesh> MeshesOf(const ColladaDocument& document, pugi::xml_node geometry,
                                const ColladaMaterials& materials);

}  // namespace kvn::kernel
