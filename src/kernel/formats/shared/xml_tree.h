// An XML text whose elements refer to each other by identifiers, and the lists of numbers in it.
//
// Prefixes of element names are taken off: which one a file has for a namespace is its own choice.
#pragma once

#include <algorithm>
#include <charconv>
#include <pugixml.hpp>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace kvn::kernel {

class XmlTree {
 public:
  // The attribute tells what elements are called: "id". Throws ReadFailure for malformed text.
  XmlTree(std::string_view content, const char* identifier);

  pugi::xml_node root() const { return document_.document_element(); }
  // Null for what isn't in this file.
  pugi::xml_node Find(std::string_view identifier) const;
  // All that have an identifier, in the order of the text.
  const std::vector<pugi::xml_node>& elements() const { return elements_; }

 private:
  pugi::xml_document document_;
  std::vector<pugi::xml_node> elements_;
  std::unordered_map<std::string_view, pugi::xml_node> by_identifier_;
};

// What stands between blanks, tabs and ends of lines.
std::vector<std::string_view> WordsIn(std::string_view text);

// All numbers of a text; a word that is none takes the place of one.
template <class T>
std::vector<T> NumbersIn(std::string_view text) {
  std::string with_points;  // some programs write the commas of their users' language
  if (std::is_floating_point_v<T> && text.find(',') != text.npos) {
    with_points = text;
    std::ranges::replace(with_points, ',', '.');
    text = with_points;
  }
  constexpr std::string_view kSpaces = " \t\r\n";
  std::vector<T> numbers;
  const char *at = text.data(), *const end = at + text.size();
  while (at < end) {
    if (kSpaces.find(*at) != std::string_view::npos || *at == '+') {
      ++at;
      continue;
    }
    T value{};
    auto [next, error] = std::from_chars(at, end, value);
    if (error == std::errc::invalid_argument) {
      value = static_cast<T>(-1);
      while (next < end && kSpaces.find(*next) == std::string_view::npos) ++next;
    }
    numbers.push_back(value);
    at = next;
  }
  return numbers;
}

}  // namespace kvn::kernel
