// Fonts as the drawings of markups name them: by small numbers that hold for the whole process.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace kvn::kernel::fonts {

enum FontAttribute : uint8_t { Bold = 2, Italic = 4, Underlined = 8, StruckOut = 16, Overlined = 32 };

struct FontKey {
  uint32_t family = 0, style = 0, size = 0;  // indexes
  uint8_t attributes = 0;                    // bits of FontAttribute
};

struct Font {
  std::string family;
  uint32_t character_set = 0;
  uint16_t size = 0;
  uint8_t attributes = 0;

  bool Has(FontAttribute attribute) const { return attributes & attribute; }
};

// The key of a font that a file names, whether or not this machine has it. The same font gets the same key.
FontKey KeyOf(const Font& font);

// Nothing when the key names no font.
std::optional<Font> FontOf(const FontKey& key);

}  // namespace kvn::kernel::fonts
