// Exact geometry in JT's own form, which files have where no Parasolid was at hand.
#pragma once

#include "kernel/formats/jt/bytes.h"
#include "kernel/formats/parasolid/streams.h"

namespace kvn::kernel::jt {

// The bodies of a JtBrep, as those of a transmit file: the identifiers of faces are their places in the file, from 1
// on. Throws Unreadable where a face can't be read: the meshes are whole.
std::vector<TransmittedItem> ReadBrep(Bytes& in);
// The curves of a Wireframe.
std::vector<TransmittedItem> ReadWires(Bytes& in);

}  // namespace kvn::kernel::jt
