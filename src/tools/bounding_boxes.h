#pragma once

#include "traversal/viewer.h"

namespace kvn {

// Around what is seen of a model file, part, representation item (also a hidden one) or occurrence (without its own
// location); empty when there is nothing. Nothing at all for other entities.
std::optional<kernel::Box> VisibleBoxOf(kernel::Object& entity, Viewer::Options options);

}  // namespace kvn
