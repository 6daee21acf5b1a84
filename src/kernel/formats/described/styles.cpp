#include "kernel/formats/described/styles.h"

#include "kernel/formats/described/attributes.h"
#include "kernel/formats/described/names.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel {

using namespace xml;

DescribedStyles::DescribedStyles(pugi::xml_node global_data) : has_tables_(global_data) {
  pugi::xml_node colors;
  for (const pugi::xml_node table : global_data.children(kColorTable)) colors = table;  // the last one counts
  ReadColors(colors);
  for (const pugi::xml_node element : global_data.children(kStyle))
    styles_.push_back(ReadStyle(element, static_cast<uint32_t>(styles_.size())));
}

void DescribedStyles::ReadColors(pugi::xml_node table) {
  const std::vector<std::string_view> words = Words(table.attribute(kData).value());
  const size_t size = std::min<size_t>(std::max(Integer(table, kSize, 0), 0), words.size());
  const auto component = [&](size_t i) { return i < size ? static_cast<float>(RealOf(words[i])) : 0; };
  for (size_t i = 0; i < size; i += 3)
    colors_.push_back(Tables().AddColor({component(i), component(i + 1), component(i + 2)}));
}

uint16_t DescribedStyles::ReadStyle(pugi::xml_node element, uint32_t number) const {
  Style style;
  style.width = static_cast<float>(Real(element, kWidth, 0.1));
  // Materials aren't read: what has one leaves its colour open.
  const int color = element.attribute(kMaterialIndex) ? -1 : Integer(element, kColorIndex, 0);
  if (color >= 0 && color % 3 == 0 && static_cast<size_t>(color / 3) < colors_.size()) style.color = colors_[color / 3];
  if (!element.attribute(kTransparency)) {
    // The text doesn't tell opaque styles from those that leave it open. In the process that it comes from, the table
    // does.
    const Style* const known = Tables().StyleAt(number);
    if (known && !known->has_material && known->color == style.color && known->width == style.width &&
        (!known->has_transparency || known->transparency == 255))
      return static_cast<uint16_t>(number);
  }
  style.has_transparency = true;
  style.transparency = static_cast<uint8_t>(Integer(element, kTransparency, 255));
  return Tables().AddStyle(style);
}

uint16_t DescribedStyles::StyleAt(int number) const {
  if (!has_tables_) return static_cast<uint16_t>(number);
  return number >= 0 && static_cast<size_t>(number) < styles_.size() ? styles_[number] : Graphics::kNone;
}

}  // namespace kvn::kernel
