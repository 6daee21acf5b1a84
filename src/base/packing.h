// Packed data, as files of many formats hold it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/allowance.h"

namespace kvn {

std::string PackDeflated(std::string_view content);  // the bare stream, which the next two put into a frame
std::string PackZlib(std::string_view content);
std::string PackGzip(std::string_view content);
std::string PackXz(std::string_view content);

// Nothing for data that is damaged or unpacks to more than is allowed. What stands behind its end is passed by.
std::optional<std::string> UnpackDeflated(std::string_view packed, Allowance& allowance);
std::optional<std::string> UnpackZlib(std::string_view packed, Allowance& allowance);
std::optional<std::string> UnpackGzip(std::string_view packed, Allowance& allowance);
std::optional<std::string> UnpackXz(std::string_view packed, Allowance& allowance);
std::optional<std::string> UnpackZstd(std::string_view packed, Allowance& allowance);

}  // namespace kvn
