// The colours that an NX part has to choose from.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "kernel/formats/nx/object_store.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::nx {

// The background and 216 colours. The objects are those of the model, where somebody knows them.
std::vector<Color> ReadPalette(std::string_view model, const ObjectStore* objects);
std::optional<Color> ColorAt(uint32_t number, const std::vector<Color>& palette);

}  // namespace kvn::kernel::nx
