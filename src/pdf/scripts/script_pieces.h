// A script taken apart, so that names in it can be changed where they are names.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace kvn::pdf {

struct ScriptPiece {
  enum Kind { Word, Text, Sign, Blank } kind;  // texts have their quotes; comments are blank
  std::string_view text;
};
using ScriptPieces = std::span<const ScriptPiece>;

// All together they are the script.
std::vector<ScriptPiece> PiecesOf(std::string_view script);

// The place of the bracket that closes the one at "open"; the number of pieces when none does.
size_t ClosingBracket(ScriptPieces pieces, size_t open);

// The nearest piece before or behind a place that isn't blank; an empty one where there is none.
ScriptPiece PieceBefore(ScriptPieces pieces, size_t place);
ScriptPiece PieceBehind(ScriptPieces pieces, size_t place);

}  // namespace kvn::pdf
