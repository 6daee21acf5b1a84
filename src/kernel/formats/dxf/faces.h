// Plane faces and meshes of records, in space.
#pragma once

#include "kernel/formats/dxf/file.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel::dxf {

// Adds triangles. False when the record has none to give. The vertices stand behind the record of some.
bool AddFaces(const Record& record, std::span<const Record> vertices, SceneMesh& mesh);

void AddPolygon(const std::vector<Vec3>& corners, SceneMesh& mesh);

// The corners of a filled triangle or quadrangle, in the order of its border.
std::vector<Vec3> CornersOf(const Record& solid);

}  // namespace kvn::kernel::dxf
