/*
 * Steps through XML text with a single forward scan. Next finds the next tag and ReadTag splits it
 * into a name and attributes, while open_ holds the names of the enclosing elements, so that end
 * tags can be checked. Names and raw values are views into the text, which therefore has to
 * outlive the reader. Entities are only decoded when Text or Content asks for a string. Attributes
 * and content have to be fetched while the reader stands at the start of their element, before
 * Next moves on.
 */
#include "kernel/formats/shared/xml.h"

#include <algorithm>
#include <charconv>

#include "base/text.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel {
namespace {

constexpr std::string_view kSpaces = " \t\r\n";

// Without a colon, find gives npos, and npos + 1 wraps to 0, which keeps the whole name.
std::string_view WithoutPrefix(std::string_view name) { return name.substr(name.find(':') + 1); }

void AppendUtf8(std::string& text, uint32_t code) {
  if (code < 0x80) {
    text += static_cast<char>(code);
    return;
  }
  // The number of bytes that follow the first. For 0x20AC it is 2: the first byte is 0xE0 | 0x2,
  // and then come 0x82 and 0xAC.
  const int rest = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  text += static_cast<char>((0xFF00 >> (rest + 1) & 0xFF) | code >> (6 * rest));
  for (int i = rest - 1; i >= 0; --i) text += static_cast<char>(0x80 | (code >> (6 * i) & 0x3F));
}

// What stands between "&" and ";".
void AppendEntity(std::string& text, std::string_view name) {
  static constexpr std::pair<std::string_view, char> kNamed[] = {
      {"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"apos", '\''}};
  for (const auto& [known, character] : kNamed)
    if (name == known) text += character;
  // Unknown names add nothing.
  if (!name.starts_with('#')) return;
  const bool is_hex = name.substr(1).starts_with('x');
  uint32_t code = 0;
  // Where no number can be read, the code stays 0 and the check below drops it, as it does numbers
  // past 0x10FFFF.
  std::from_chars(name.data() + 1 + is_hex, name.data() + name.size(), code, is_hex ? 16 : 10);
  if (code > 0 && code < 0x110000) AppendUtf8(text, code);
}

std::string Unescaped(std::string_view raw) {
  std::string text;
  while (!raw.empty()) {
    // Without an ampersand, start is the size, so the whole rest is added and the loop ends.
    // "a&lt;b" has start 1 and end 4: "a" is added, then "<", and "b" remains.
    const size_t start = std::min(raw.find('&'), raw.size()), end = raw.find(';', start);
    text += raw.substr(0, start);
    if (end == std::string_view::npos) break;
    AppendEntity(text, raw.substr(start + 1, end - start - 1));
    raw.remove_prefix(end + 1);
  }
  return ToUtf8(text);
}

template <class T>
std::optional<T> NumberIn(std::string_view text) {
  text = Trimmed(text);
  // from_chars takes no plus sign. The whole text has to be a number: " +12 " gives 12, but "12mm"
  // and values out of range give nothing.
  if (text.starts_with('+')) text.remove_prefix(1);
  T value{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return value;
}

// Past the ">" of a tag; one between quotes doesn't count.
size_t TagEnd(std::string_view text, size_t start) {
  // The result is the index of the ">" itself, or npos where it or a closing quote is lacking. A
  // quote is closed only by one of its own kind.
  size_t at = text.find_first_of("\"'>", start);
  while (at != std::string_view::npos && text[at] != '>') {
    at = text.find(text[at], at + 1);
    if (at != std::string_view::npos) at = text.find_first_of("\"'>", at + 1);
  }
  return at;
}

}  // namespace

bool XmlReader::Next() {
  // "<a/>" is told as a start and then an end. The second comes from here without moving on, and
  // open_ never holds the name.
  if (is_start_ && ends_itself_) {
    is_start_ = ends_itself_ = false;
    return true;
  }
  // The name is pushed only now, so that at a start open_ has just the elements around it. Skip
  // relies on this.
  if (is_start_) open_.push_back(name_);
  for (;;) {
    const size_t start = text_.find('<', at_);
    if (start == std::string_view::npos) {
      if (!open_.empty()) throw ReadFailure{};
      return false;
    }
    const std::string_view rest = text_.substr(start);
    const std::string_view mark = rest.starts_with("<!--")        ? "-->"
                                  : rest.starts_with("<![CDATA[") ? "]]>"
                                  : rest.starts_with("<?")        ? "?>"
                                                                  : "";
    // Comments, CDATA and instructions may hold ">" and quotes, so they end only at their own
    // mark. Other "<!" declarations end like tags and are passed over below.
    const size_t end = mark.empty() ? TagEnd(text_, start) : text_.find(mark, start);
    if (end == std::string_view::npos) throw ReadFailure{};
    at_ = end + std::max<size_t>(mark.size(), 1);
    if (!mark.empty() || rest.starts_with("<!")) continue;
    ReadTag(text_.substr(start + 1, end - start - 1));
    return true;
  }
}

void XmlReader::ReadTag(std::string_view tag) {
  attributes_.clear();
  is_start_ = !tag.starts_with('/');
  if (!is_start_) {
    name_ = WithoutPrefix(Trimmed(tag.substr(1)));
    // Prefixes are gone from both names, so they play no part in the match.
    if (open_.empty() || open_.back() != name_) throw ReadFailure{};
    open_.pop_back();
    return;
  }
  ends_itself_ = tag.ends_with('/');
  if (ends_itself_) tag.remove_suffix(1);
  const size_t name_end = std::min(tag.find_first_of(kSpaces), tag.size());
  name_ = WithoutPrefix(tag.substr(0, name_end));
  for (tag.remove_prefix(name_end);;) {
    tag.remove_prefix(std::min(tag.find_first_not_of(kSpaces), tag.size()));
    if (tag.empty()) return;
    // Without "=", sign is npos and no quote is found either, so an attribute without a quoted
    // value fails.
    const size_t sign = tag.find('='), quote = tag.find_first_of("\"'", sign);
    if (quote == std::string_view::npos) throw ReadFailure{};
    const size_t end = tag.find(tag[quote], quote + 1);
    if (end == std::string_view::npos) throw ReadFailure{};
    attributes_.push_back({WithoutPrefix(Trimmed(tag.substr(0, sign))), tag.substr(quote + 1, end - quote - 1)});
    tag.remove_prefix(end + 1);
  }
}

void XmlReader::Skip() {
  if (!is_start_) return;
  // The element itself isn't in open_ yet, so its own end is the first that brings the size back
  // to this. In "<a><b/></a>" the depth is 0, but b ends at size 1.
  const size_t depth = open_.size();
  while (Next())
    if (!is_start_ && open_.size() == depth) return;
}

// The first of equal names wins, and a missing attribute looks the same as an empty one.
std::string_view XmlReader::Raw(std::string_view attribute) const {
  for (const Attribute& candidate : attributes_)
    if (candidate.name == attribute) return candidate.value;
  return {};
}

std::string XmlReader::Text(std::string_view attribute) const { return Unescaped(Raw(attribute)); }
std::optional<double> XmlReader::Number(std::string_view attribute) const { return NumberIn<double>(Raw(attribute)); }
std::optional<uint32_t> XmlReader::Index(std::string_view attribute) const {
  return NumberIn<uint32_t>(Raw(attribute));
}

std::string XmlReader::Content() const { return Unescaped(RawContent()); }

// Stops at the next "<" of any sort, be it a child, a comment or CDATA, and doesn't move the
// reader.
std::string_view XmlReader::RawContent() const {
  if (!is_start_ || ends_itself_) return {};
  return Trimmed(text_.substr(at_, text_.find('<', at_) - at_));
}

}  // namespace kvn::kernel
