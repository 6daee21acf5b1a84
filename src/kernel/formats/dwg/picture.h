// What entities of other programs look like: the shapes that these leave with them for whoever doesn't know them.
#pragma once

#include <functional>

#include "kernel/formats/dwg/output.h"

namespace kvn::kernel::dwg {

// Begins the record of a shape, which looks like the entity, but may have a colour of its own.
using BeginShape = std::function<void(std::string_view type, bool has_color)>;

// False when there are shapes that it can't write.
bool WritePicture(std::string_view picture, const BeginShape& begin, Output& output);

}  // namespace kvn::kernel::dwg
