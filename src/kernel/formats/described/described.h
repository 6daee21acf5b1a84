// Assemblies described as XML: the tree with names, placements and colours, and the files that its parts lie in. The
// text that a dump of a model writes is such a description.
#pragma once

#include "kernel/formats/load.h"

namespace kvn::kernel {

// Parts that can't be found or read are reported and stand empty in the tree; the status tells of them. The paths in
// the text are followed wherever they lead: it is the host's own word which parts it wants.
LoadedModel LoadDescribedAssembly(const Source& description, const LoadOptions& options);

}  // namespace kvn::kernel
