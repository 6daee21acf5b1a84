// The box around what stands in a model.
#pragma once

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class RepresentationItem;
class TessellationMarkup;

// Makes room for an item that the matrix places, its coordinate system included. Exact geometry is measured exactly; an
// item that lies inside already costs next to nothing. Unbounded planes and sets add nothing.
void Extend(Box& box, RepresentationItem& item, const Matrix4x4& placement);

// The same for the drawing of a markup. What turns to the viewer or keeps its size on the screen is taken as it stands.
void Extend(Box& box, const TessellationMarkup& markup, const Matrix4x4& placement);

}  // namespace kvn::kernel
