/*
 * Writes the files that the tests read: a tree of CreoField becomes tagged bytes through CreoData,
 * and CreoFile puts such sections behind a text header and a table of contents. The constructors
 * of CreoField encode a value at once, while names and nesting are added when Write walks the
 * tree. Sections can also be packed, with codes that grow as their table fills.
 */
#include "kernel/formats/creo_files.h"

#include <algorithm>
#include <cstdio>
#include <map>

namespace kvn::kernel {
namespace {

std::string HighByteFirst(auto number) {
  std::string bytes = BytesOf(number);
  std::ranges::reverse(bytes);
  return bytes;
}

// A mark and eight bytes, highest first: 1.0 becomes ed 3f f0 and six zeros.
std::string Real(double number) { return '\xed' + HighByteFirst(number); }

// One byte below 128; otherwise the high byte with its top bit set, then the low one: 300 is 81
// 2c. Counts must stay below 0x8000.
std::string Count(size_t count) {
  const auto low = static_cast<char>(count);
  return count < 0x80 ? std::string(1, low) : std::string{static_cast<char>(0x80 | count >> 8), low};
}

// Tells with each name how many levels end before.
void Write(const CreoField& field, int& ended, std::string& data) {
  data.append("\xe0").append(1, field.type).append(field.name).append(1, '\0');
  // The end of a level isn't written where it happens but counted, and the next name carries the
  // count. In a{b{c}} followed by d, both b and a have ended, so d carries 2.
  data.append("\xf4").append(1, static_cast<char>(std::exchange(ended, 0)));
  data += field.type ? field.value : "\xe3";
  for (const CreoField& inner : field.fields) Write(inner, ended, data);
  ended += !field.type;
}

// Codes in groups of eight, of which the last of each width is filled up.
std::string Packed(const std::string& content) {
  std::string packed = "\x1f\x9d\x10";
  std::map<std::string, uint32_t> codes;
  for (int i = 0; i < 256; ++i) codes[std::string(1, static_cast<char>(i))] = i;
  size_t bits = 0, start = 0, width = 9, written = 0;
  std::vector<bool> stream;
  const auto write = [&](uint32_t code) {
    // The first code of 10 bits is the 258th, when 257 are written and the table has reached 513
    // entries. Before it the stream is filled up to a multiple of 72 bits: 2313 become 2376.
    // Without this fill the reader would look for the wider codes in the wrong place.
    if (256 + written > size_t{1} << width) {  // the reader has an entry less
      while ((bits - start) % (8 * width)) stream.push_back(false), ++bits;
      start = bits, ++width;
    }
    for (size_t i = 0; i < width; ++i) stream.push_back(code >> i & 1), ++bits;
    ++written;
  };
  std::string piece;
  for (const char c : content) {
    // The piece grows as long as it is in the table; single bytes always are, so it is never empty
    // when it is written. New pieces get the numbers from 256 on.
    if (codes.contains(piece + c)) {
      piece += c;
      continue;
    }
    write(codes[piece]);
    codes.emplace(piece + c, static_cast<uint32_t>(codes.size()));
    piece = c;
  }
  write(codes[piece]);
  stream.resize((stream.size() + 7) / 8 * 8);
  for (size_t i = 0; i < stream.size(); i += 8) {
    char byte = 0;
    for (size_t bit = 0; bit < 8; ++bit) byte = static_cast<char>(byte | stream[i + bit] << bit);
    packed += byte;
  }
  return packed;
}

}  // namespace

// Marks are above 0xdf.
CreoField::CreoField(std::string name, std::string_view text) : type(10), name(std::move(name)) {
  // A text that begins like a mark needs one more byte in front, as with the UTF-8 of an arrow,
  // which starts with e2.
  if (!text.empty() && static_cast<uint8_t>(text[0]) > 0xdf) value = '\xe8';
  value.append(text).append(1, '\0');
}
CreoField::CreoField(std::string name, int number) : type(1), name(std::move(name)) {
  // The sign is a mark of its own before the magnitude: -2 is f5 eb 00 00 00 02.
  value = (number < 0 ? "\xf5\xeb" : "\xeb") + HighByteFirst(static_cast<uint32_t>(std::abs(number)));
}
CreoField::CreoField(std::string name, double number) : type(2), name(std::move(name)), value(Real(number)) {}

CreoField CreoField::Numbers(std::string name, const std::vector<double>& numbers) {
  // Starts as a single real number to get its type, then replaces the value with a counted list.
  CreoField field(std::move(name), 0.0);
  field.value = '\xf8' + Count(numbers.size());
  for (const double number : numbers) field.value += Real(number);
  return field;
}

CreoField CreoField::ShortNumbers(std::string name, const std::vector<float>& numbers) {
  CreoField field(std::move(name), 0.0);
  field.type = 6;
  field.value = '\xf8' + Count(numbers.size());
  // Whole numbers carry the same mark before their four bytes; the type 6 of the field sets these
  // apart.
  for (const float number : numbers) field.value += '\xeb' + HighByteFirst(number);
  return field;
}

std::string CreoData(const CreoField& top) {
  std::string data;
  int ended = 0;
  Write(top, ended, data);
  // Levels that ended after the last name, the top one among them, have no name to carry them and
  // are closed here.
  return data + '\xf4' + static_cast<char>(ended);
}

std::string CreoFile(const std::string& kind, const Streams& sections) {
  constexpr size_t kRow = 81;
  // A row is 80 characters and a line break. The text must not be longer than that, or the length
  // of the filling would wrap round.
  const auto row = [](std::string text) { return text + std::string(kRow - 1 - text.size(), '#') + '\n'; };
  std::string head = "#UGC:2 " + kind + " 2023 1760 800 1 1 15 4000 2022073 ";
  char place[16];
  constexpr std::string_view kEnd = " \\\n#-END_OF_UGC_HEADER\n";
  // The header states its own length, these eight digits included; their fixed width lets it be
  // known beforehand.
  std::snprintf(place, sizeof place, "%08zx", head.size() + 8 + kEnd.size());
  head.append(place).append(kEnd);
  const std::string program = "#Creo  TM  9.0  (c) 2023 by somebody\n";
  std::string table = row("#UGC_TOC 2 " + std::to_string(sections.size()) + " 81 17"), contents;
  // Places are counted from the end of the header, and need the size of the whole table before its
  // rows exist.
  const size_t first = program.size() + table.size() + kRow * sections.size();
  for (const auto& [name, content] : sections) {
    // A star at the end of a name asks for packing and is not part of the title.
    const bool is_packed = name.ends_with('*');
    const std::string title = name.substr(0, name.size() - is_packed);
    const std::string section = '#' + title + '\n' + (is_packed ? Packed(content) : content);
    char numbers[80];
    // In hexadecimal: the place, the stored size with the title line, and the size of the content
    // before packing.
    std::snprintf(numbers, sizeof numbers, " %zx %zx %zx 2023 %c -1 0000 0000", first + contents.size(), section.size(),
                  content.size(), is_packed ? 'a' : '9');
    table += row(title + numbers);
    contents += section;
  }
  return head + program + table + contents;
}

std::pair<std::string, std::string> CreoUnit(double inches) {
  const CreoField length("unit_arr", {{"factor", inches}, {"unit_type", 0}});
  return {"BasicText", CreoData({"Sld_BasicText", {{"unit_arr", {length}}}})};
}

}  // namespace kvn::kernel
