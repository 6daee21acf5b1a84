#include "kernel/formats/solid_edge/default_colors.h"

#include "base/packing.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::solid_edge {
namespace {

using std::string_view_literals::operator""sv;

// The diffuse colour of the style with this number. Records have no length: each begins with a kind, a number that
// differs from file to file, its own number, and its name.
std::optional<Color> ColorOf(uint32_t style, std::string_view library) {
  constexpr uint32_t kKind = 5, kLongestName = 100;
  constexpr size_t kStart = 12, kBeforeColor = 32;  // from the end of the name
  const std::string_view number(reinterpret_cast<const char*>(&style), sizeof style);
  for (size_t at = library.find(number); at != library.npos; at = library.find(number, at + 1)) {
    const auto length = LittleEndian<uint32_t>(library, at + 4);
    if (at < kStart || LittleEndian<uint32_t>(library, at - 8) != kKind || length > kLongestName) continue;
    const auto part = [&](size_t i) {
      return LittleEndian<float>(library, at + 8 + size_t{2} * length + kBeforeColor + 4 * i);
    };
    const Color color{part(0), part(1), part(2)};
    const auto is_share = [](float value) { return value >= 0 && value <= 1; };
    if (is_share(color.red) && is_share(color.green) && is_share(color.blue)) return color;
  }
  return {};
}

// The number of the style that the designer gave the body; 0 for none.
uint32_t PaintOfBody(std::string_view objects) {
  constexpr std::string_view kBody =
      "\x00\xC9\xA0\x22\x16\xC0\xCD\x11\xBF\x29\x08\x00\x36\x01\xB1\xFE"
      "\0\0\0\0\0\0\0\0\1\0\0\0\1\0\0"sv;
  constexpr size_t kStyle = 52;
  for (size_t at = objects.find(kBody); at != objects.npos; at = objects.find(kBody, at + 1))
    if (const auto style = LittleEndian<uint32_t>(objects, at + kStyle)) return style;
  return 0;
}

}  // namespace

DefaultColors::DefaultColors(const CompoundFile& file, Allowance& allowance) {
  constexpr size_t kSizes = 8;  // packed and unpacked, before the library
  const std::string numbers = file.Read("Display/Styles/DefaultStyles").value_or(""),
                    packed = file.Read("Display/Styles/Library0").value_or("");
  if (numbers.size() < 12 || packed.size() < kSizes) return;
  const std::string library = UnpackZlib(std::string_view(packed).substr(kSizes), allowance).value_or("");
  solid = ColorOf(LittleEndian<uint32_t>(numbers, 4), library);
  if (const uint32_t paint = PaintOfBody(file.Read("PSMcluster0").value_or("")))
    if (const auto color = ColorOf(paint, library)) solid = color;
  surface = ColorOf(LittleEndian<uint32_t>(numbers, 8), library);
}

}  // namespace kvn::kernel::solid_edge
