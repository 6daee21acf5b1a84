#include "kernel/formats/solid_edge/styles.h"

#include "base/packing.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::solid_edge {

Styles::Styles(const CompoundFile& file, Allowance& allowance) {
  constexpr size_t kSizes = 8;  // packed and unpacked, before the library
  const std::string numbers = file.Read("Display/Styles/DefaultStyles").value_or(""),
                    packed = file.Read("Display/Styles/Library0").value_or("");
  if (numbers.size() < 12 || packed.size() < kSizes) return;
  library_ = UnpackZlib(std::string_view(packed).substr(kSizes), allowance).value_or("");
  of_solids = LittleEndian<uint32_t>(numbers, 4);
  of_surfaces = LittleEndian<uint32_t>(numbers, 8);
}

// Its diffuse colour, and how transparent it is. Records have no length: each begins with a kind, a number that differs
// from file to file, its own number, and its name.
std::optional<Look> Styles::Find(uint32_t number) const {
  constexpr uint32_t kKind = 5, kLongestName = 100;
  constexpr size_t kStart = 12, kBeforeColor = 32, kTransparency = 17;  // from the end of the name, from the colour
  const std::string_view bytes(reinterpret_cast<const char*>(&number), sizeof number), library = library_;
  for (size_t at = library.find(bytes); at != library.npos; at = library.find(bytes, at + 1)) {
    const auto length = LittleEndian<uint32_t>(library, at + 4);
    if (at < kStart || LittleEndian<uint32_t>(library, at - 8) != kKind || length > kLongestName) continue;
    const auto part = [&](size_t i) {
      return LittleEndian<float>(library, at + 8 + size_t{2} * length + kBeforeColor + 4 * i);
    };
    const auto is_share = [](float value) { return value >= 0 && value <= 1; };
    if (!is_share(part(0)) || !is_share(part(1)) || !is_share(part(2))) continue;
    Look look;
    look.color = Color{part(0), part(1), part(2)};
    if (is_share(part(kTransparency))) look.alpha = 1 - part(kTransparency);
    return look;
  }
  return {};
}

}  // namespace kvn::kernel::solid_edge
