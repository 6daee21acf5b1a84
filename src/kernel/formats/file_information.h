// What can be said about a file without reading its model.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

// Both take a file of this format. Of a damaged one nothing is said.
FileInformation InformationOf(const Source& source, const Format& format);
// The bytes of a PNG, JPEG or BMP file.
std::optional<std::string> ThumbnailOf(const Source& source, const Format& format);

}  // namespace kvn::kernel
