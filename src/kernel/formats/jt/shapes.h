// The shape that a segment holds, as triangles, lines or points.
#pragma once

#include "kernel/formats/jt/file.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel::jt {

// One mesh for each face, as far as the file tells them apart. Throws Unreadable.
std::vector<SceneMesh> ReadShape(File& file, std::string_view segment);

}  // namespace kvn::kernel::jt
