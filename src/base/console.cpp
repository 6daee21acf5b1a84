#include "base/console.h"

#include <cstdio>

namespace kvn {

void PrintLine(const std::string& text) {
  std::printf("%s\n", text.c_str());
  std::fflush(stdout);
}

}  // namespace kvn
