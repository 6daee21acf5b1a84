#pragma once

#include <filesystem>

#include "base/files.h"
#include "frame/convert.h"

namespace kvn {

// To the system a file's name is bytes: new files get those of the host.
inline std::string NewPathFromHost(const char* file) { return WithSlashes(file ? file : ""); }

// Where no file has these, the host may mean their text.
inline std::string PathFromHost(const char* file) {
  const std::string path = NewPathFromHost(file);
  std::error_code ignored;
  return std::filesystem::exists(path, ignored) ? path : WithSlashes(TextFromHost(file));
}

}  // namespace kvn
