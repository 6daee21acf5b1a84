#pragma once

#include "base/files.h"
#include "frame/convert.h"

namespace kvn {

// To the system a file's name is bytes. Where none has these, the host may mean their text.
inline std::string PathFromHost(const char* file) {
  return file && IsReadableFile(file) ? std::string(file) : TextFromHost(file);
}

}  // namespace kvn
