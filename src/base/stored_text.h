// Texts as files store them.
#pragma once

#include <string>
#include <string_view>

namespace kvn {

// Of UTF-16, the lower byte of each unit first, up to a zero if there is one. Halves of pairs are left out.
std::string FromUtf16(std::string_view bytes);

}  // namespace kvn
