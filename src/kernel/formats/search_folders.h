// Lists of folders that hosts keep in files.
#pragma once

#include <string>
#include <vector>

#include "kernel/formats/load_options.h"

namespace kvn::kernel {

// The folders listed in a text file, one a line: folder, 1 when it is searched with all below it, logical name. The
// last two may also be given as "recursive=1" and "logical=LIB1". Lines that begin with "#" are comments.
std::vector<SearchFolder> ReadSearchFolders(const std::string& path);

}  // namespace kvn::kernel
