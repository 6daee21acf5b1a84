// What kind of file an extension stands for, in words.
#pragma once

#include <string>

namespace kvn::pdf {

// By the system's list; the extension comes with its dot.
std::string FileTypeName(const std::string& extension);

}  // namespace kvn::pdf
