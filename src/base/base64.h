// Bytes as text of RFC 4648.
#pragma once

#include <string>
#include <string_view>

namespace kvn {

// The text of the bytes in one line, filled up with "=".
std::string ToBase64(std::string_view bytes);
// Passes over line breaks and whatever else is no digit.
std::string FromBase64(std::string_view text);

}  // namespace kvn
