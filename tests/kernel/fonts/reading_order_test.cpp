/*
 * Cuts a text into one piece for each character, with its level from LevelsOf, lets
 * PutInVisualOrder rearrange the pieces, and compares what then stands from left to right.
 */
#include "kernel/fonts/reading_order.h"

#include <gtest/gtest.h>

#include <string>

namespace kvn::kernel::fonts {
namespace {

// The characters as they stand from left to right.
std::u32string AsSeen(const std::u32string& text) {
  const std::vector<uint8_t> levels = LevelsOf(text);
  std::vector<TextPiece> pieces;
  for (size_t i = 0; i < text.size(); ++i) pieces.push_back({i, i + 1, levels[i]});
  PutInVisualOrder(pieces);
  std::u32string seen;
  for (const TextPiece& piece : pieces) seen += text[piece.begin];
  return seen;
}

TEST(ReadingOrderTest, MixesDirections) {
  // Characters are moved but not mirrored, so brackets in a reversed run appear swapped, as in
  // ")7(". The first letter sets the direction of the line: "5%" ends up right of a Hebrew letter.
  const struct {
    std::u32string read, seen;
  } cases[] = {{U"plain, 12", U"plain, 12"},
               {U"\u05D0\u05D1 12.5 \u05D2\u05D3", U"\u05D3\u05D2 12.5 \u05D1\u05D0"},
               {U"ab \u05D0\u05D1, \u05D2 cd", U"ab \u05D2 ,\u05D1\u05D0 cd"},
               {U"ab \u05D0 (7)", U"ab )7( \u05D0"},
               {U"ab (\u05D0) cd", U"ab (\u05D0) cd"},
               {U"\u05D0\u05D1 cd!", U"!cd \u05D1\u05D0"},
               {U"5% \u05D0", U"\u05D0 5%"},
               {U"", U""}};
  for (const auto& [read, seen] : cases) EXPECT_EQ(AsSeen(read), seen);
}

}  // namespace
}  // namespace kvn::kernel::fonts
