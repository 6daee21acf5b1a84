/*
 * Finds the named sections of a file and hands out their content, unpacked where needed. The
 * constructor takes the base offset from the first line, then follows the tables of contents, new
 * or old, and Add turns their rows into entries. Nothing is unpacked until Content is called,
 * which goes through Unpacked and Codes for sections that are packed. The allowance is shared by
 * these calls and limits how much they may unpack together. Damage, encryption and missing tables
 * throw Unreadable, while a section that isn't there is just empty.
 */
#include "kernel/formats/creo/sections.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/text.h"
#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::creo {
namespace {

using std::string_view_literals::operator""sv;

constexpr std::string_view kPacked = "\x1f\x9d";

std::string_view TakeLine(std::string_view& rest) {
  const std::string_view line = rest.substr(0, rest.find('\n'));
  // The last line may have no line break, so the step over it is limited to what is left.
  rest.remove_prefix(std::min(line.size() + 1, rest.size()));
  return line;
}

size_t NumberIn(std::string_view word, int base = 16) {
  size_t number = 0;
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number, base);
  if (error != std::errc()) throw Unreadable{"no number in the table of contents"};
  return number;
}

// Codes grow with the dictionary. They are written in groups of eight, the last of each width is filled up.
class Codes {
 public:
  explicit Codes(std::string_view packed) : packed_(packed) {}

  std::optional<uint32_t> Next(int width) {
    if (width != width_) {
      // A change of width skips to the end of the group of eight codes. At 9 bits a group has 72
      // bits, so after three codes, or 27 bits, the next width begins 45 bits further on.
      if (const size_t group = 8 * static_cast<size_t>(width_); group)
        bit_ += (group - (bit_ - start_) % group) % group;
      start_ = bit_, width_ = width;
    }
    if (bit_ + width > 8 * packed_.size()) return {};
    uint32_t code = 0;
    // Codes begin at any bit, the lowest first. With 16 bits and an offset of up to 7 they touch
    // three bytes at most, which fit into the 32 bits of code.
    for (size_t byte = bit_ / 8, shift = 0; byte <= (bit_ + width - 1) / 8; ++byte, shift += 8)
      code |= static_cast<uint32_t>(static_cast<uint8_t>(packed_[byte])) << shift;
    code = code >> bit_ % 8 & ((1u << width) - 1);
    bit_ += width;
    return code;
  }

 private:
  std::string_view packed_;
  size_t bit_ = 0, start_ = 0;
  int width_ = 0;
};

// LZW, as old Unix systems pack files. No more than so many bytes.
std::string Unpacked(std::string_view packed, size_t most_bytes) {
  constexpr uint32_t kClear = 256;
  constexpr int kLeastWidth = 9, kMostWidth = 16;
  const auto flags = static_cast<uint8_t>(packed[2]);
  const int most = flags & 0x1f;
  const bool is_cleared = flags & 0x80;
  if (most < kLeastWidth || most > kMostWidth) throw Unreadable{"it is packed in an unknown way"};
  struct Piece {
    size_t start, length;  // what unpacked already
  };
  std::vector<Piece> pieces;  // of codes above the single bytes
  std::string out;
  Codes codes(packed.substr(3));
  int width = kLeastWidth;
  // Where the dictionary can be cleared, 256 is taken for that and the pieces begin at 257.
  const size_t first = is_cleared ? kClear + 1 : kClear;
  Piece last{};  // empty at the beginning
  while (out.size() < most_bytes) {
    // The width has to grow before the code is read, just when the next piece no longer fits. With
    // pieces from 257 on, the 255th has number 511, and the code after it takes 10 bits.
    if (width < most && first + pieces.size() >= size_t{1} << width) ++width;
    const auto code = codes.Next(width);
    if (!code) break;
    if (is_cleared && *code == kClear) {
      // Without a last piece, the first code after this adds none to the dictionary, just as at
      // the beginning.
      pieces.clear(), last = {}, width = kLeastWidth;
      continue;
    }
    // A code stands for the piece before and one more byte.
    if (last.length && first + pieces.size() < size_t{1} << most) pieces.push_back({last.start, last.length + 1});
    if (*code < kClear) {
      last = {out.size(), 1};
      out += static_cast<char>(*code);
      continue;
    }
    if (*code < first || *code - first >= pieces.size()) throw Unreadable{"it is damaged"};
    const auto [start, length] = pieces[*code - first];
    if (length > most_bytes - out.size()) throw Unreadable{"it unpacks to too much"};
    last = {out.size(), length};
    // Byte by byte, since a piece can reach into what is being written: after "ABAB", the piece of
    // three bytes from 2 on copies A and B, then the A that it has just written, and gives
    // "ABABABA".
    for (size_t i = 0; i < length; ++i) out += out[start + i];
  }
  return out;
}

}  // namespace

std::vector<std::string_view> WordsOf(std::string_view line) {
  std::vector<std::string_view> words;
  // For a line of nothing but these characters, find_last_not_of gives npos, and npos + 1 is 0, so
  // no words are left. The words point into the line and are valid only as long as its text.
  line = line.substr(0, line.find_last_not_of("# \\\r") + 1);
  while (!line.empty()) {
    const std::string_view word = line.substr(0, line.find(' '));
    if (!word.empty()) words.push_back(word);
    line.remove_prefix(std::min(word.size() + 1, line.size()));
  }
  return words;
}

std::string_view KindOf(std::string_view file) {
  const std::vector<std::string_view> words = WordsOf(TakeLine(file));
  if (words.size() < 2) return {};
  std::string_view kind = words[1].substr(0, words[1].find('/'));  // "PART/SHEETMETAL"
  if (kind.starts_with("INST_")) kind.remove_prefix(5);            // a member of a family by itself
  return kind;
}

Sections::Sections(std::string_view file, Allowance& allowance) : file_(file), allowance_(allowance) {
  std::string_view rest = file;
  const std::vector<std::string_view> head = WordsOf(TakeLine(rest));
  if (head.empty()) throw Unreadable{"no table of contents"};
  // The last word of the first line is a hexadecimal offset, from which those in the tables are
  // counted.
  base_ = NumberIn(head.back());
  const size_t table = file.find("\n#UGC_TOC "), old_table = file.find("\n@Toc ");
  if (table != file.npos) ReadTables(table + 1);
  else if (old_table != file.npos) ReadOldTable(old_table + 1);
  else throw Unreadable{"no table of contents"};
}

// A table has as many rows as it says, all of one length. One of them may lead to the next table.
void Sections::ReadTables(size_t table) {
  while (table) {
    std::string_view rest = file_.substr(table);
    const std::vector<std::string_view> title = WordsOf(TakeLine(rest));
    if (title.size() < 4 || title[0] != "#UGC_TOC"sv) throw Unreadable{"no table of contents"};
    const size_t rows = NumberIn(title[2], 10), length = NumberIn(title[3], 10);
    size_t next = 0;
    // This ends early where the file has less than a whole row left, whatever the title promises.
    for (size_t row = 0; row < rows && length > 0 && length <= rest.size(); ++row, rest.remove_prefix(length)) {
      const std::vector<std::string_view> words = WordsOf(rest.substr(0, length));
      if (words.size() > 1 && words[0] == "NEXT_TOC_ENTRY"sv) next = base_ + NumberIn(words[1]);
      else if (words.size() > 5) Add(words, title[1] == "1"sv);
    }
    const size_t end = file_.size() - rest.size();
    // The next table must begin behind this one. Otherwise tables could lead to each other in a
    // circle and the loop would never end.
    if (next && (next < end || next >= file_.size())) throw Unreadable{"the tables of contents lead nowhere"};
    table = next;
  }
}

// Until 2001 the rows are an array of texts.
void Sections::ReadOldTable(size_t table) {
  std::string_view rest = file_.substr(table);
  TakeLine(rest);
  while (!rest.empty() && !rest.starts_with('#')) {
    std::vector<std::string_view> words = WordsOf(TakeLine(rest));
    // The first two words are dropped, so that the rest has the order that Add expects. It reads
    // up to row[5], hence more than 7 here and more than 5 in the newer tables.
    if (words.size() > 7) Add({words.begin() + 2, words.end()}, true);
  }
}

void Sections::Add(const std::vector<std::string_view>& row, bool is_old) {
  constexpr size_t kEncrypted = 11;
  const size_t start = base_ + NumberIn(row[1]);
  // substr throws an exception of its own for a start behind the end, but just shortens a length
  // that is too great.
  if (start > file_.size()) throw Unreadable{"it ends too early"};
  std::string_view content = file_.substr(start, NumberIn(row[2]));
  TakeLine(content);  // its name again
  // Old tables don't tell how much it unpacks to, and have the way it is stored as a decimal number.
  const size_t unpacked_size = is_old ? 0 : NumberIn(row[3]);
  // The same 11 is written "11" in old tables and "b" in others, so the base must fit the table.
  entries_.push_back({row[0], content, unpacked_size, NumberIn(row[5], is_old ? 10 : 16) == kEncrypted});
}

const Sections::Entry* Sections::Find(std::string_view name) const {
  // The beginning of a name is enough, and the first match in the order of the tables wins. All
  // uses the same rule to gather numbered sections.
  const auto found = std::ranges::find_if(entries_, [&](const Entry& entry) { return entry.name.starts_with(name); });
  return found == entries_.end() ? nullptr : &*found;
}

bool Sections::IsEncrypted(std::string_view name) const {
  const Entry* const entry = Find(name);
  return entry && entry->is_encrypted;
}

std::vector<const Sections::Entry*> Sections::All(std::string_view name) const {
  std::vector<const Entry*> all;
  for (const Entry& entry : entries_)
    if (entry.name.starts_with(name)) all.push_back(&entry);
  return all;
}

std::string Sections::Content(std::string_view name) const {
  const Entry* const entry = Find(name);
  return entry ? Content(*entry) : std::string();
}

std::string Sections::Content(const Entry& entry) const {
  if (entry.is_encrypted) throw Unreadable{"it is encrypted"};
  // What isn't packed is copied as it is. The check of the size keeps Unpacked from reading flags
  // that aren't there.
  if (!entry.content.starts_with(kPacked) || entry.content.size() < 3) return std::string(entry.content);
  // Without a known size, only the allowance limits the output. With one, the smaller of both
  // does, and content cut short by the allowance fails the comparison of sizes below.
  const size_t most = entry.unpacked_size ? std::min(entry.unpacked_size, allowance_.left()) : allowance_.left();
  std::string content = Unpacked(entry.content, most);
  allowance_.Take(content.size());
  if (entry.unpacked_size && content.size() != entry.unpacked_size) throw Unreadable{"it is damaged"};
  return content;
}

}  // namespace kvn::kernel::creo
