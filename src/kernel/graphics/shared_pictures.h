// The tables keep pictures as long as there is any model. Hosts load the same file again and again, and may have some
// model open all the time: readers ask here, so that equal pictures are stored once.
#pragma once

#include <string_view>

#include "kernel/pictures/picture.h"

namespace kvn::kernel {

// Its index in the tables.
uint32_t AddSharedPicture(PictureValues picture, std::string_view name = {});

}  // namespace kvn::kernel
