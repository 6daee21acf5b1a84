#include "kernel/formats/solid_edge/styles.h"

#include "base/packing.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::solid_edge {

// The diffuse colour of a style, and how transparent it is.
static std::optional<Look> LookAt(std::string_view library, size_t end_of_name) {
  constexpr size_t kColor = 32, kTransparency = 17;  // the latter in floats from the colour
  const auto part = [&](size_t i) { return LittleEndian<float>(library, end_of_name + kColor + 4 * i); };
  const auto is_share = [](float value) { return value >= 0 && value <= 1; };
  if (!is_share(part(0)) || !is_share(part(1)) || !is_share(part(2))) return {};
  Look look;
  look.color = Color{part(0), part(1), part(2)};
  if (is_share(part(kTransparency))) look.alpha = 1 - part(kTransparency);
  return look;
}

Styles::Styles(const CompoundFile& file, Allowance& allowance) {
  constexpr size_t kSizes = 8;  // packed and unpacked, before the library
  const std::string numbers = file.Read("Display/Styles/DefaultStyles").value_or(""),
                    packed = file.Read("Display/Styles/Library0").value_or("");
  if (numbers.size() < 12 || packed.size() < kSizes) return;
  of_solids = LittleEndian<uint32_t>(numbers, 4);
  of_surfaces = LittleEndian<uint32_t>(numbers, 8);
  const std::string library = UnpackZlib(std::string_view(packed).substr(kSizes), allowance).value_or("");
  // Records have no length: each begins with a kind, a number that differs from file to file, its own number, and its
  // name.
  constexpr uint32_t kKind = 5, kLongestName = 100;
  for (size_t at = 0; at + sizeof kKind <= library.size(); ++at) {
    if (LittleEndian<uint32_t>(library, at) != kKind) continue;
    const auto number = LittleEndian<uint32_t>(library, at + 8), length = LittleEndian<uint32_t>(library, at + 12);
    if (number == 0 || length > kLongestName) continue;
    if (const auto look = LookAt(library, at + 16 + size_t{2} * length)) looks_.emplace(number, *look);
  }
}

std::optional<Look> Styles::Find(uint32_t number) const {
  const auto look = looks_.find(number);
  return look == looks_.end() ? std::nullopt : std::optional(look->second);
}

}  // namespace kvn::kernel::solid_edge
