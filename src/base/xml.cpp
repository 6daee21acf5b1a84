#include "base/xml.h"

namespace kvn {
namespace {

// What is written for a character; null for the character itself. White space in attributes would be read as blanks.
const char* ReplacementOf(char c, bool in_attribute) {
  switch (c) {
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '>':
      return in_attribute ? nullptr : "&gt;";
    case '"':
      return in_attribute ? "&quot;" : nullptr;
    case '\t':
      return in_attribute ? "&#09;" : nullptr;
    case '\n':
      return in_attribute ? "&#10;" : nullptr;
    case '\r':
      return "&#13;";
    default:
      return static_cast<uint8_t>(c) < 0x20 ? "" : nullptr;  // these may not stand in XML
  }
}

}  // namespace

size_t CharacterLength(std::string_view text) {
  const auto byte = [&](size_t i) { return i < text.size() ? static_cast<uint8_t>(text[i]) : 0; };
  const uint32_t first = byte(0);
  if (first < 0x80) return !text.empty();
  const size_t length = first >= 0xf0 ? 4 : first >= 0xe0 ? 3 : 2;
  uint32_t character = first & (0xff >> (length + 1));
  for (size_t i = 1; i < length; ++i) {
    if ((byte(i) & 0xc0) != 0x80) return 0;
    character = character << 6 | (byte(i) & 0x3f);
  }
  static constexpr uint32_t kFirstOfLength[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool is_surrogate = character >= 0xd800 && character < 0xe000;
  const bool is_character = character != 0xfffe && character != 0xffff && character < 0x110000;
  return first >= 0xc0 && character >= kFirstOfLength[length] && !is_surrogate && is_character ? length : 0;
}

std::string XmlText(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    const char* const in_attribute = ReplacementOf(text[i], true);
    if (const char* const replacement = in_attribute ? in_attribute : ReplacementOf(text[i], false)) {
      result += replacement;
    } else if (const size_t length = CharacterLength(text.substr(i))) {
      result += text.substr(i, length);
      i += length - 1;
    }
  }
  return result;
}

void XmlWriter::Escaped(std::string_view text, bool in_attribute) {
  size_t plain = 0;
  for (size_t i = 0, length; i < text.size(); i += length) {
    const char* const replacement = ReplacementOf(text[i], in_attribute);
    length = replacement ? 0 : CharacterLength(text.substr(i));
    if (length) continue;
    output_ << text.substr(plain, i - plain) << (replacement ? replacement : "");
    plain = i + (length = 1);
  }
  output_ << text.substr(plain);
}

void XmlWriter::NewLine() {
  if (last_ == Last::Tag) output_ << ">\n";
  for (int i = 0; i < depth_; ++i) output_ << indentation_;
}

void XmlWriter::Comment(std::string_view text) {
  NewLine();
  output_ << "<!--";
  for (size_t i = 0; i < text.size(); ++i)
    output_ << (text[i] == '-' && (i + 1 == text.size() || text[i + 1] == '-') ? "- " : text.substr(i, 1));
  output_ << "-->\n";
  last_ = Last::Element;
}

void XmlWriter::Start(std::string_view name) {
  NewLine();
  output_ << '<' << name;
  ++depth_;
  last_ = Last::Tag;
}

void XmlWriter::End(std::string_view name) {
  --depth_;
  if (last_ == Last::Tag) {
    output_ << " />\n";
  } else {
    if (last_ == Last::Element) NewLine();
    output_ << "</" << name << ">\n";
  }
  last_ = Last::Element;
}

XmlWriter& XmlWriter::Attribute(std::string_view name, std::string_view value) {
  output_ << ' ' << name << "=\"";
  Escaped(value, true);
  output_ << '"';
  return *this;
}

void XmlWriter::Text(std::string_view text) {
  if (last_ == Last::Tag) output_ << '>';
  Escaped(text, false);
  last_ = Last::Text;
}

}  // namespace kvn
