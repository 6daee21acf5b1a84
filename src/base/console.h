// Standard output, for calls that answer success whatever becomes of their file: nothing else tells of it.
#pragma once

#include <string>

namespace kvn {

// A line, without its end.
void PrintLine(const std::string& text);

}  // namespace kvn
