#pragma once

#include "kernel/walk/viewer.h"

namespace kvn::kernel {

// Around what is seen of a model file, part, representation item (also a hidden one) or occurrence (without its own
// location); empty when there is nothing. Nothing at all for other entities.
std::optional<Box> VisibleBoxOf(Object& entity, Viewer::Options options);

}  // namespace kvn::kernel
