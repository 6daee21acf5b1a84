// For the sources of this layer only: texts that mix directions of writing.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace kvn::pdflib {

// Marks stay with the character before them.
bool IsMark(char32_t character);

// For each character, how deep it is nested in changes of direction: even levels run from left to right, odd ones from
// right to left.
std::vector<uint8_t> LevelsOf(std::u32string_view text);

// Pieces of a text, each of one level.
struct TextPiece {
  size_t begin, end;
  uint8_t level;
};
// From the order of reading to that from left to right.
void PutInVisualOrder(std::vector<TextPiece>& pieces);

}  // namespace kvn::pdflib
