// What can be said about a file without reading its model.
#pragma once

#include <optional>
#include <string>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

// Empty texts for what the format doesn't tell.
struct FileInformation {
  std::string system;   // that the model comes from
  std::string program;  // that wrote the file
  std::string version;  // of the format
  std::string time;     // as the file says it
};
FileInformation InformationOf(const Source& source);

// The bytes of a PNG, JPEG or BMP file, where the container is an open one.
std::optional<std::string> ThumbnailOf(const Source& source);

}  // namespace kvn::kernel
