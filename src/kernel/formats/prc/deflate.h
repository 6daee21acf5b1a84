// zlib streams in memory.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kvn::kernel::prc {

std::string Deflated(std::string_view bytes);

// Nothing when the stream is damaged or gives more bytes than the limit. Bytes behind its end are passed by.
std::optional<std::string> Inflated(std::string_view packed, size_t limit);

}  // namespace kvn::kernel::prc
