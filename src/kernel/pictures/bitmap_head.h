// What makes a BMP file of a bitmap as it lies in memory.
#pragma once

#include <cstdint>
#include <string>

namespace kvn::kernel {

// The rows come last, behind the bitmap's own header and its colours.
inline std::string HeadOfBitmap(size_t size, size_t rows_at) {
  constexpr size_t kSize = 14;
  const uint32_t numbers[] = {static_cast<uint32_t>(kSize + size), 0, static_cast<uint32_t>(kSize + rows_at)};
  return std::string("BM").append(reinterpret_cast<const char*>(numbers), sizeof numbers);
}

}  // namespace kvn::kernel
