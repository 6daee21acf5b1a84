// Lines with a width of their own: borders, arrows, dots; and those with a height, which are walls.
#pragma once

#include "kernel/formats/dxf/file.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel::dxf {

// The areas that the pieces of a polyline cover: corners in the order of their borders. The vertices stand behind the
// record of some.
std::vector<std::vector<Vec3>> AreasAlong(const Record& polyline, std::span<const Record> vertices);

// How far lines and areas are pulled out of their plane. 0 for all other records.
double HeightOf(const Record& record);
void AddWalls(const Record& record, std::span<const Record> vertices, SceneMesh& mesh);

}  // namespace kvn::kernel::dxf
