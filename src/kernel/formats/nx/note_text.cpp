/*
 * Turns the marked text of an annotation into cells of plain text. ReadNoteText goes through it
 * once: letters gather in the current cell, signs in angle brackets become characters, end the
 * cell, or set frame and size. Signs are tried in order, first kSigns and last IsFormat; what none
 * of them takes is only counted. Afterwards the cells are converted to UTF-8 and a frame loses its
 * blank ones.
 */
#include "kernel/formats/nx/note_text.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "base/text.h"

namespace kvn::kernel::nx {
namespace {

// Compared as a whole, so "&1" does not match "&10".
constexpr std::pair<std::string_view, std::string_view> kSigns[] = {
    {"O", "⌀"},   {"o", "⌀"},   {"$t", "±"},  {"$s", "°"}, {"M", "Ⓜ"},  {"L", "Ⓛ"},  {"S", "Ⓢ"},
    {"P", "Ⓟ"},   {"E", "Ⓔ"},   {"#B", "⌴"},  {"#D", "↧"}, {"&1", "⏤"}, {"&2", "⏥"}, {"&3", "○"},
    {"&4", "⌭"},  {"&5", "⌒"},  {"&6", "⌓"},  {"&7", "∠"}, {"&8", "⟂"}, {"&9", "∥"}, {"&10", "⌖"},
    {"&11", "◎"}, {"&12", "⌯"}, {"&13", "↗"}, {"&14", "⌰"}};

// "C0.750" for the size of letters, "C" for its end; others are fonts, slants and references to what the text has itself.
bool IsFormat(std::string_view sign) {
  // The rest has to look like a number: "C0.750" is a format, "Cx" is not and counts as unknown.
  constexpr std::string_view kFormats = "CFIUDHGAWT";
  return !sign.empty() && kFormats.find(sign[0]) != sign.npos &&
         (sign.size() == 1 || sign.starts_with("WID") ||
          std::ranges::all_of(sign.substr(1), [](char c) { return (c >= '0' && c <= '9') || c == '.' || c == '-'; }));
}

}  // namespace

NoteText ReadNoteText(std::string_view text, double size) {
  NoteText read;
  read.size = size;
  std::string cell;
  bool has_letters = false;
  for (size_t at = 0; at < text.size();) {
    // A "<" that no ">" follows is an ordinary letter.
    const size_t end = text[at] == '<' ? text.find('>', at) : text.npos;
    if (end == text.npos) {
      // Unsigned, because bytes from 0x80 on could be negative as char and would be dropped with
      // the control characters.
      const auto c = static_cast<unsigned char>(text[at++]);
      if (c >= ' ') cell += static_cast<char>(c), has_letters = true;
      continue;
    }
    const std::string_view sign = text.substr(at + 1, end - at - 1);
    at = end + 1;
    const auto* const known = std::ranges::find(kSigns, sign, &std::pair<std::string_view, std::string_view>::first);
    if (known != std::end(kSigns)) cell += known->second, has_letters = true;
    else if (sign == "&70") read.is_framed = true;
    else if (sign == "+") read.cells.push_back(std::exchange(cell, {}));
    else if (sign == "&90") continue;
    // "4X": how often the feature is there
    else if (sign.size() > 2 && (sign.starts_with("#A") || sign.starts_with("#a")))
      cell += std::string(sign.substr(2)) + "X";
    else if (!IsFormat(sign)) ++read.unknown;
    else if (sign[0] == 'C' && !has_letters) {
      // Stays 1 for a bare "C", as from_chars leaves the value alone when it finds no number. Once
      // there are letters, sizes are ignored: "<C0.750>A<C>" keeps 0.75.
      read.size = 1;
      std::from_chars(sign.data() + 1, sign.data() + sign.size(), read.size);
    }
  }
  // Even an empty text gets a cell here.
  read.cells.push_back(cell);
  for (std::string& words : read.cells) words = ToUtf8(words);
  // Separators at the edges leave empty cells: "<&70><+><&10><+>A<+><&90>" gives "", "⌖", "A" and
  // "", of which two stay.
  if (read.is_framed) std::erase_if(read.cells, [](const std::string& words) { return Trimmed(words).empty(); });
  return read;
}

}  // namespace kvn::kernel::nx
