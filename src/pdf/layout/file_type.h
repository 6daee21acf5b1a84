// What kind of file an extension stands for, in words.
#pragma once

#include <string>

namespace kvn::pdf {

// What the system's list calls files of an extension, which comes with its dot.
std::string FileTypeName(const std::string& extension);

}  // namespace kvn::pdf
