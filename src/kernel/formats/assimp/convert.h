// From what assimp reads to a scene.
#pragma once

#include "kernel/formats/scene/neighbours.h"
#include "kernel/formats/scene/scene.h"

struct aiScene;

namespace kvn::kernel {

// What differs between the formats.
struct AssimpFormat {
  const char* extension;  // by which assimp chooses its importer
  bool root_scales_to_metres = false;
};

Scene Convert(const aiScene& scene, const AssimpFormat& format, const std::string& title, const Neighbours& neighbours);

}  // namespace kvn::kernel
