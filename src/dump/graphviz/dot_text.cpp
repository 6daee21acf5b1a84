/*
 * Turns names, numbers and colours into text for GraphViz. The escaping functions share one loop,
 * Replaced, which walks the text a character at a time and offers the first byte to a callback;
 * what the callback declines is copied whole. They differ in the callback, so the right one
 * depends on where the text goes: a quoted string, an HTML-like label or a file name.
 */
#include "dump/graphviz/dot_text.h"

#include <charconv>
#include <cmath>

#include "base/xml.h"

namespace kvn::graphviz {
namespace {

constexpr std::string_view kUnreadable = "\xEF\xBF\xBD";

// Calls the function for each byte that may need care, with the text to append to; it answers whether that was so.
template <class Replace>
std::string Replaced(std::string_view text, const Replace& replace) {
  std::string result;
  result.reserve(text.size() + text.size() / 8);
  while (!text.empty()) {
    const size_t length = CharacterLength(text);
    // The callback goes first. Length 0 marks a byte that starts no usable character: one
    // kUnreadable goes in and a single byte is skipped, so the loop still moves on.
    if (!replace(text[0], result)) result.append(length ? text.substr(0, length) : kUnreadable);
    text.remove_prefix(std::max<size_t>(length, 1));
  }
  return result;
}

bool IsControl(char c) { return static_cast<uint8_t>(c) < 0x20; }

void AppendControl(char c, std::string& result) {
  static constexpr char kDigits[] = "0123456789abcdef";
  if (c == '\b') c = '\r';
  if (c == '\n') result += ' ';
  else if (c == '\a') result += "\\a";
  else if (c == '\f') result += "\\f";
  else if (c == '\v') result += "\\v";
  else result.append({'\\', kDigits[c >> 4], kDigits[c & 15]});
}

bool AppendMarkup(char c, std::string& result) {
  if (c == '&') result += "&amp;";
  else if (c == '<') result += "&lt;";
  else if (c == '>') result += "&gt;";
  else if (IsControl(c)) AppendControl(c, result);
  else return false;
  return true;
}

}  // namespace

std::string Quoted(std::string_view text) {
  return Replaced(text, [](char c, std::string& result) {
    if (c == '\\') result += "\\\\";
    else if (c == '"') result += "\\\"";
    else if (IsControl(c)) result += ' ';
    else return false;
    return true;
  });
}

std::string PlainHtml(std::string_view text) { return Replaced(text, AppendMarkup); }

std::string HtmlText(std::string_view text) {
  return Replaced(text, [](char c, std::string& result) {
    if (c == '\\') result += "&#92;";
    else if (c == '/') result += "&#47;";
    else if (c == '\'') result += "&apos;";
    else if (c == '"') result += "&quot;";
    else return AppendMarkup(c, result);
    return true;
  });
}

std::string FileName(std::string_view name) {
  constexpr size_t kLongest = 200;
  std::string result = Replaced(name, [](char c, std::string& result) {
    const bool has_meaning = IsControl(c) || std::string_view("/\\:\"%?#").find(c) != std::string_view::npos;
    if (has_meaning) result += '_';
    return has_meaning;
  });
  if (result.size() <= kLongest) return result;
  // Byte 200 is the first to go. If it continues a character, the cut moves back to the start of
  // that character, so one at bytes 199 to 201 goes entirely.
  size_t end = kLongest;
  while ((result[end] & 0xc0) == 0x80) --end;
  result.resize(end);
  return result;
}

DotText& DotText::operator<<(double number) {
  char buffer[400];
  // From 10 up there are two decimals and .00 is dropped: 12 and 12.50. Below that there are three
  // significant digits, so 0.12345 becomes 0.123.
  const bool is_small = std::abs(number) < 10;
  const auto format = is_small ? std::chars_format::general : std::chars_format::fixed;
  std::string_view text(buffer, std::to_chars(buffer, std::end(buffer), number, format, is_small ? 3 : 2).ptr - buffer);
  if (text.ends_with(".00")) text.remove_suffix(3);
  return *this << text;
}

std::string HexColor(kernel::Color color) {
  static constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (const float component : {color.red, color.green, color.blue}) {
    const int value = std::clamp(static_cast<int>(component * 255), 0, 255);
    text.append({kDigits[value >> 4], kDigits[value & 15]});
  }
  return text;
}

const char* ReadableOn(kernel::Color background) {
  const auto [red, green, blue] = background;
  // Weighted brightness from 0 to 255, split at half: pure blue gives about 86 and white text,
  // pure green about 195 and black.
  return 255 * std::sqrt(0.299 * red * red + 0.587 * green * green + 0.114 * blue * blue) > 127.5 ? "black" : "white";
}

}  // namespace kvn::graphviz
