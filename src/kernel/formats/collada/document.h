// The elements of a COLLADA file, which refer to each other by their ids, and the lists of numbers in them.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <pugixml.hpp>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace kvn::kernel {

class ColladaDocument {
 public:
  // Throws ReadFailure for malformed text.
  explicit ColladaDocument(std::string_view content);

  pugi::xml_node root() const { return root_; }
  // "#wheel"; null for what isn't in this file.
  pugi::xml_node Find(std::string_view reference) const;
  // What the attribute refers to.
  pugi::xml_node Target(pugi::xml_node element, const char* attribute = "url") const {
    return Find(element.attribute(attribute).value());
  }

 private:
  pugi::xml_document document_;
  pugi::xml_node root_;
  std::unordered_map<std::string_view, pugi::xml_node> by_id_;
};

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
template <class T>
T NumberOr(pugi::xml_node element, T otherwise) {
  const std::vector<T> numbers = NumbersIn<T>(element.text().get());
  return numbers.empty() ? otherwise : numbers[0];
}
size_t IndexOr(pugi::xml_attribute attribute, size_t otherwise);

// Groups of numbers: points, colours, times.
class ColladaValues {
 public:
  // The values of a "source" element; none for anything else.
  explicit ColladaValues(pugi::xml_node source);

  size_t count() const { return count_; }
  size_t dimension() const { return stride_; }
  // Null where there is none.
  const double* At(size_t i) const { return i < count_ ? &numbers_[offset_ + i * stride_] : nullptr; }

 private:
  std::vector<double> numbers_;
  size_t offset_ = 0, stride_ = 1, count_ = 0;
};

}  // namespace kvn::kernel
