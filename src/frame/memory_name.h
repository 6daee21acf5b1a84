// "BUFFER:0000600001A2B3C0 .stp" names no file but an address in this process; a blank and an extension may follow.
#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

namespace kvn {

struct MemoryName {
  uintptr_t address = 0;
  std::string_view rest;
};

inline std::optional<MemoryName> MemoryNameOf(std::string_view name) {
  constexpr std::string_view kPrefix = "BUFFER:";
  if (!name.starts_with(kPrefix)) return {};
  name.remove_prefix(kPrefix.size());
  if (name.starts_with("0x")) name.remove_prefix(2);
  MemoryName memory;
  const char* const end = name.data() + name.size();
  const char* const rest = std::from_chars(name.data(), end, memory.address, 16).ptr;
  memory.rest = {rest, static_cast<size_t>(end - rest)};
  return memory;
}

}  // namespace kvn
