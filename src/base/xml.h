// XML text.
#pragma once

#include <array>
#include <charconv>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/text_output.h"

namespace kvn {

// How many bytes the first character of a text has; 0 when it is malformed or may not stand in XML, control characters
// aside.
size_t CharacterLength(std::string_view text);

// The text as it may stand in an attribute and between tags alike. What may not stand in XML at all is left out.
std::string XmlText(std::string_view text);

// Writes elements on their way to a file, each on a line of its own and indented:
//
//   xml.Element("Part", [&] {
//     xml.Attribute("Name", part.name()).Attribute("Unit", 25.4);
//     xml.Element("Item");
//   });
//
// Attributes come before everything else in their element. Numbers have as many digits as it takes to read them back.
class XmlWriter {
 public:
  XmlWriter(TextOutput& output, std::string_view indentation) : output_(output), indentation_(indentation) {}

  void Comment(std::string_view text);

  template <class Content>
  void Element(std::string_view name, Content&& content) {
    Start(name);
    content();
    End(name);
  }
  void Element(std::string_view name) {
    Element(name, [] {});
  }

  XmlWriter& Attribute(std::string_view name, std::string_view value);
  template <class T>
  requires std::is_arithmetic_v<T> XmlWriter& Attribute(std::string_view name, T value) {
    std::array<char, 32> text;
    output_ << ' ' << name << "=\"" << std::string_view(text.data(), NumberEnd(text, value) - text.data()) << '"';
    return *this;
  }
  XmlWriter& AttributeUnlessEmpty(std::string_view name, std::string_view value) {
    return value.empty() ? *this : Attribute(name, value);
  }

  // Stays on the line of its element.
  void Text(std::string_view text);

 private:
  enum class Last : uint8_t { Nothing, Tag, Text, Element };  // what the writer stands behind, in the open element

  template <class T>
  static char* NumberEnd(std::array<char, 32>& text, T value) {
    char* const begin = text.data();
    char* const end = begin + text.size();
    if constexpr (std::is_same_v<T, bool>) return *begin = value ? '1' : '0', begin + 1;
    else if constexpr (std::is_integral_v<T>) return std::to_chars(begin, end, value).ptr;
    else return std::to_chars(begin, end, value, std::chars_format::general, sizeof value == 4 ? 9 : 17).ptr;
  }
  void Start(std::string_view name);
  void End(std::string_view name);
  void NewLine();
  void Escaped(std::string_view text, bool in_attribute);

  TextOutput& output_;
  const std::string indentation_;
  int depth_ = 0;
  Last last_ = Last::Nothing;
};

}  // namespace kvn
