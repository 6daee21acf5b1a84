// Pictures that say more of a surface than its colour.
//
// The texture tables tell by bits what a picture governs and which of its components do so. Together they tell all that
// formats know apart: of what governs the highlights, green is the roughness and blue the metalness; one component of
// bumps is their height, three are the normal.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "kernel/object/entity.h"

namespace kvn::kernel {

struct MapKind {
  uint32_t attribute = 0;
  uint8_t components = 0;  // red 1, green 2, blue 4, alpha 8
  bool operator==(const MapKind&) const = default;
};
constexpr MapKind kColors{0x01, 0xf}, kHeights{0x02, 1}, kNormals{0x02, 7}, kOpacity{0x04, 1}, kHighlights{0x40, 7},
    kRoughness{0x40, 2}, kMetalness{0x40, 4}, kMetalAndRoughness{0x40, 6}, kAmbient{0x80, 7}, kOcclusion{0x80, 1},
    kEmission{0x100, 7};

struct SceneMap {
  MapKind kind;
  uint32_t picture = kNoIndex;
  float intensity = 1;
};

// What a format calls them: the first name of a kind is the one to write.
struct MapName {
  std::string_view name;
  MapKind kind;
};

inline const MapName* FindMap(std::span<const MapName> names, std::string_view name) {
  const auto found = std::ranges::find(names, name, &MapName::name);
  return found == names.end() ? nullptr : &*found;
}
inline std::string_view NameOf(std::span<const MapName> names, MapKind kind) {
  return std::ranges::find(names, kind, &MapName::kind)->name;
}
inline std::vector<MapKind> KindsOf(std::span<const MapName> names) {
  std::vector<MapKind> kinds;
  for (const auto& [name, kind] : names)
    if (std::ranges::find(kinds, kind) == kinds.end()) kinds.push_back(kind);
  return kinds;
}

}  // namespace kvn::kernel
