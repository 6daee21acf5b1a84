// Surfaces of entities, as Open CASCADE has them.
#pragma once

#include <Geom_Surface.hxx>

#include "kernel/formats/rhino/chunk.h"

namespace kvn::kernel::rhino {

struct FileSurface {
  Handle(Geom_Surface) surface;
  bool is_turned = false;  // its normal points to the other side than that in the file
};

bool IsSurface(Id kind);
// It ends where the one in the file does.
FileSurface ReadSurface(Record& record);
// Without its class around it, as older bodies have them.
FileSurface ReadSplineSurface(Chunk& data);

// Planes, cylinders and the like in place of what sweeps them. They go on where the one in the file ends.
FileSurface Simplified(const FileSurface& surface);

}  // namespace kvn::kernel::rhino
