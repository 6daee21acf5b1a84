// A PRC file from its sections as they are inside: the size of each in four bytes, then their bytes.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/packing.h"

namespace kvn {

inline std::string PrcFromSections(std::string_view input) {
  constexpr size_t kSections = 6;  // globals, tree, meshes, geometry, extra geometry, model
  const auto number = [](uint32_t value) {
    std::string bytes;
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(static_cast<char>(value >> shift));
    return bytes;
  };
  const std::string version = number(8137), id = number(1) + number(2) + number(3) + number(4), none(16, '\0');
  std::string sections = "PRC" + version + version + id + none + number(0);
  std::string offsets = number(107);
  size_t at = 4 * kSections;
  for (size_t i = 0; i < kSections; ++i) {
    uint32_t size = 0;
    for (size_t byte = 0; byte < 4 && 4 * i + byte < input.size(); ++byte)
      size |= uint32_t{static_cast<uint8_t>(input[4 * i + byte])} << (8 * byte);
    offsets += number(static_cast<uint32_t>(107 + sections.size()));
    const std::string_view section = input.substr(std::min(at, input.size()), size);
    sections += PackZlib(section);
    at += section.size();
  }
  return "PRC" + version + version + id + none + number(1) + id + number(0) + number(6) + offsets +
         number(static_cast<uint32_t>(107 + sections.size())) + number(0) + sections;
}

}  // namespace kvn
