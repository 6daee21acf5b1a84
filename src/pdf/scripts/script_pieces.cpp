#include "pdf/scripts/script_pieces.h"

#include <algorithm>

namespace kvn::pdf {
namespace {

bool IsWordCharacter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '$' || c < 0;
}

// How long a text or regular expression is that ends in its first character, both within one line; 0 when it doesn't.
size_t QuotedLength(std::string_view script) {
  bool in_class = false;  // of a regular expression
  for (size_t i = 1; i < script.size() && script[i] != '\n'; ++i) {
    if (script[i] == '\\') ++i;
    else if (script[i] == script[0] && !in_class) return i + 1;
    else if (script[0] == '/' && (script[i] == '[' || script[i] == ']')) in_class = script[i] == '[';
  }
  return 0;
}

// Elsewhere a stroke divides.
bool MayBeExpressionBehind(const ScriptPiece& before) {
  if (before.kind == ScriptPiece::Word) return before.text == "return" || before.text == "typeof";
  return before.kind != ScriptPiece::Text && before.text != ")" && before.text != "]";
}

}  // namespace

std::vector<ScriptPiece> PiecesOf(std::string_view script) {
  std::vector<ScriptPiece> pieces;
  for (size_t at = 0; at < script.size();) {
    const std::string_view rest = script.substr(at);
    const char c = rest[0];
    ScriptPiece piece{ScriptPiece::Sign, rest.substr(0, 1)};
    const auto take = [&](ScriptPiece::Kind kind, size_t length) { piece = {kind, rest.substr(0, length)}; };
    if (c == ' ' || c == '\t' || c == '\r' || c == '\n') {
      take(ScriptPiece::Blank, rest.find_first_not_of(" \t\r\n"));
    } else if (rest.starts_with("//")) {
      take(ScriptPiece::Blank, rest.find('\n'));
    } else if (rest.starts_with("/*")) {
      const size_t end = rest.find("*/", 2);
      take(ScriptPiece::Blank, end == rest.npos ? end : end + 2);
    } else if (IsWordCharacter(c)) {
      take(ScriptPiece::Word, std::ranges::find_if_not(rest, IsWordCharacter) - rest.begin());
    } else if (c == '"' || c == '\'') {
      if (const size_t length = QuotedLength(rest)) take(ScriptPiece::Text, length);
    } else if (c == '/' && MayBeExpressionBehind(PieceBefore(pieces, pieces.size()))) {
      if (const size_t length = QuotedLength(rest)) take(ScriptPiece::Sign, length);
    }
    pieces.push_back(piece);
    at += piece.text.size();
  }
  return pieces;
}

size_t ClosingBracket(ScriptPieces pieces, size_t open) {
  int depth = 0;
  for (size_t i = open; i < pieces.size(); ++i) {
    depth += pieces[i].text == "(" ? 1 : pieces[i].text == ")" ? -1 : 0;
    if (depth == 0) return i;
  }
  return pieces.size();
}

ScriptPiece PieceBefore(ScriptPieces pieces, size_t place) {
  while (place > 0)
    if (pieces[--place].kind != ScriptPiece::Blank) return pieces[place];
  return {ScriptPiece::Blank, {}};
}

ScriptPiece PieceBehind(ScriptPieces pieces, size_t place) {
  while (++place < pieces.size())
    if (pieces[place].kind != ScriptPiece::Blank) return pieces[place];
  return {ScriptPiece::Blank, {}};
}

}  // namespace kvn::pdf
