// Texts as they are laid out: characters, scripts, and the order in which directions of writing mix.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace kvn::kernel::fonts {

// The characters of a line: breaks and tabs are blanks, and what isn't UTF-8 becomes it.
std::u32string CharactersOf(std::string_view text);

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
// Puts pieces from the order of reading into that from left to right.
void PutInVisualOrder(std::vector<TextPiece>& pieces);

// Cut where the direction changes and where goes_on(i) denies that a character goes with the one before it; from left
// to right.
template <class F>
std::vector<TextPiece> PiecesOf(std::u32string_view text, F&& goes_on) {
  const std::vector<uint8_t> levels = LevelsOf(text);
  std::vector<TextPiece> pieces;
  for (size_t i = 0; i < text.size(); ++i) {
    if (i > 0 && levels[i] == levels[i - 1] && goes_on(i)) pieces.back().end = i + 1;
    else pieces.push_back({i, i + 1, levels[i]});
  }
  PutInVisualOrder(pieces);
  return pieces;
}

// The script of each character as HarfBuzz numbers it; common characters belong to the script before them.
std::vector<uint32_t> ScriptsOf(std::u32string_view text);

}  // namespace kvn::kernel::fonts
