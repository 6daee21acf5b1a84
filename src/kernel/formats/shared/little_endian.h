// Numbers in files that begin with their lowest byte.
#pragma once

#include <cstring>
#include <string_view>

namespace kvn::kernel {

// The number at a place; 0 where the bytes end before it does.
template <class T>
T LittleEndian(std::string_view bytes, size_t at) {
  T value{};
  if (at <= bytes.size() && bytes.size() - at >= sizeof value) std::memcpy(&value, bytes.data() + at, sizeof value);
  return value;
}

}  // namespace kvn::kernel
