// Nodes of a scene have numbers at the ends of their names, which others get when parts come or go.
#pragma once

#include <string>

#include "kernel/model/node_names.h"
#include "pdf/layout/layout.h"

namespace kvn::pdf {

// What the layout says of the nodes of a 3D annotation holds for the same nodes of its new model: for the first "bolt"
// of the one and the first of the other, and so on.
void RenameNodes(const pdflib::Object& annotation, const kernel::NodeNames& names, const Layout& layout);

}  // namespace kvn::pdf
