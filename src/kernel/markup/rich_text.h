// Formatted texts as markups carry them: RTF.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/object/object.h"

namespace kvn::kernel {

struct TextFormat {
  std::string font;
  int32_t color = -1;          // 0xRRGGBB
  int32_t character_set = -1;  // as Windows numbers them
  int32_t shift = -1;          // 1 above the line, 2 below
  float size = 0;              // in points, 0 when the text doesn't say
  uint8_t attributes = 0;      // bits of fonts::FontAttribute
  bool operator==(const TextFormat&) const = default;
};

// A piece of text in one format. Lines end with a line feed.
struct RichTextField {
  TextFormat format;
  std::string text;
};

class RichText final : public Of<Object, Kind::RichText> {
 public:
  // A text that isn't RTF is one field without format.
  explicit RichText(std::string_view rtf);
  bool IsEmpty() const { return fields_.empty(); }

  struct Position {
    size_t field = 0, offset = 0;  // the latter in UTF-16 units
  };
  struct Piece {
    TextFormat format;
    std::string text;
    uint32_t symbol = 0;  // the sign of drawings that the text is, numbered as the symbols of dimensions are
  };
  // The next field; of a field in a font of signs the next sign, or what stands before it. Nothing at the end.
  std::optional<Piece> Read(Position& position) const;

 private:
  std::vector<RichTextField> fields_;
};

}  // namespace kvn::kernel
