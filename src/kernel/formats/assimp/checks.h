// Damage that takes assimp's importers down, or never lets them end. Both throw ReadFailure for it.
#pragma once

#include <string_view>

namespace kvn::kernel {

// Nodes within themselves, and lists of corners that are shorter than said.
void CheckDae(std::string_view text);

// Objects connected to themselves.
void CheckFbx(std::string_view content);

}  // namespace kvn::kernel
