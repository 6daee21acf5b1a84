// What newer files are packed with; we only unpack it.
#pragma once

#include <zstd.h>

#include <string>
#include <string_view>

inline std::string PackZstd(std::string_view content) {
  std::string packed(ZSTD_compressBound(content.size()), '\0');
  packed.resize(ZSTD_compress(packed.data(), packed.size(), content.data(), content.size(), 1));
  return packed;
}
