#include "kernel/graphics/style.h"

#include <bit>
#include <functional>

namespace kvn::kernel {
namespace {

uint64_t Mix(uint64_t hash, uint64_t value) {
  hash = (hash ^ value) * 0x9e3779b97f4a7c15;
  return hash ^ (hash >> 32);
}
uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value + 0.0f); }  // 0 and -0 are equal
uint64_t Pair(uint32_t a, uint32_t b) { return uint64_t{a} << 32 | b; }
uint64_t Pair(float a, float b) { return Pair(Bits(a), Bits(b)); }

}  // namespace

size_t HashValues::operator()(const Color& color) const {
  return Mix(Mix(1, Pair(color.red, color.green)), Bits(color.blue));
}

size_t HashValues::operator()(const Style& style) const {
  const uint32_t flags = style.has_material | style.has_fill_pattern << 1 | style.has_transparency << 2 |
                         style.mode << 4 | style.bits << 8 | style.transparency << 16;
  return Mix(Mix(2, Pair(style.color, style.pattern)), Pair(Bits(style.width), flags));
}

size_t HashValues::operator()(const MaterialValues& m) const {
  uint64_t hash = Mix(Mix(3, Pair(m.ambient, m.diffuse)), Pair(m.emissive, m.specular));
  hash = Mix(Mix(hash, Pair(m.ambient_alpha, m.diffuse_alpha)), Pair(m.emissive_alpha, m.specular_alpha));
  return Mix(hash, Bits(m.shininess));
}

size_t HashValues::operator()(const LinePatternValues& pattern) const {
  uint64_t hash = Mix(4, Pair(Bits(pattern.phase), pattern.real_length));
  for (float length : pattern.lengths) hash = Mix(hash, Bits(length));
  return hash;
}

// Materials with equal names and densities rarely differ in their constants.
size_t HashValues::operator()(const PhysicalMaterialValues& material) const {
  return Mix(std::hash<std::string>()(material.name), std::hash<double>()(material.density));
}

}  // namespace kvn::kernel
