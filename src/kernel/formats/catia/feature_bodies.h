// Which bodies the features of a part have made, as the modeller knows them.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "kernel/formats/catia/file.h"

namespace kvn::kernel::catia {

// By the numbers of their features.
std::unordered_map<uint32_t, uint32_t> BodiesOfFeatures(const File& part);

}  // namespace kvn::kernel::catia
