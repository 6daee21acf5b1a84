// Solids, regions and surfaces, which lie in the file as data of the modeller that made them.
#pragma once

#include "kernel/formats/dxf/file.h"
#include "kernel/model/items.h"

namespace kvn::kernel::dxf {

bool IsBody(const Record& record);

// Nothing where the data is missing or can't be read. The unit of the drawing has so many millimetres.
std::vector<Ref<RepresentationItem>> BodiesOf(const Record& record, const File& file, double unit);

}  // namespace kvn::kernel::dxf
