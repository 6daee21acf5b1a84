// What entities of other programs look like: the shapes that these leave with them for whoever doesn't know them.
#pragma once

#include <functional>
#include <optional>

#include "kernel/formats/dwg/output.h"

namespace kvn::kernel::dwg {

// Begins the record of a shape. The colour is as entities have it: a number, or a full one from 0x1000000 on; none for
// that of the entity.
using BeginShape = std::function<void(std::string_view type, std::optional<int> color)>;

// False when there are shapes that it can't write.
bool WritePicture(std::string_view picture, const BeginShape& begin, Output& output);

}  // namespace kvn::kernel::dwg
