// From the faces and edges that an NX part names to those of its bodies.
#pragma once

#include <vector>

#include "kernel/formats/nx/annotations.h"
#include "kernel/formats/parasolid/streams.h"

namespace kvn::kernel::nx {

// Those that have a colour of their own.
void PaintFaces(const ObjectStore& store, const std::vector<Color>& palette,
                const std::vector<const TransmittedItem*>& bodies);

// Leads annotations to what they are about, as far as it is shown: the bodies are those that are.
void LinkAnnotations(const Annotations& annotations, const std::vector<const TransmittedItem*>& bodies);

}  // namespace kvn::kernel::nx
