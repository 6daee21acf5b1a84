// Values of XML attributes, each with what holds when it isn't there.
#pragma once

#include <charconv>
#include <pugixml.hpp>
#include <string>
#include <vector>

#include "base/text.h"

namespace kvn::kernel::xml {

// Zero for a text that doesn't begin with a number.
template <class T>
T NumberOf(std::string_view text) {
  text = Trimmed(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  T value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}
inline double RealOf(std::string_view text) { return NumberOf<double>(text); }
inline int IntegerOf(std::string_view text) { return NumberOf<int>(text); }

inline double Real(pugi::xml_node node, const char* name, double otherwise) {
  const pugi::xml_attribute attribute = node.attribute(name);
  return attribute ? RealOf(attribute.value()) : otherwise;
}

inline int Integer(pugi::xml_node node, const char* name, int otherwise) {
  return node.attribute(name).as_int(otherwise);
}

inline std::string Text(pugi::xml_node node, const char* name) { return ToUtf8(node.attribute(name).value()); }

// What stands between blanks.
inline std::vector<std::string_view> Words(std::string_view text) {
  std::vector<std::string_view> words;
  for (size_t end; !text.empty(); text.remove_prefix(end)) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    end = std::min(text.find(' '), text.size());
    if (end > 0) words.push_back(text.substr(0, end));
  }
  return words;
}

}  // namespace kvn::kernel::xml
