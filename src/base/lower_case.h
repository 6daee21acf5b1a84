// Names that are compared whatever their case. Only A to Z change, whatever the locale.
#pragma once

#include <string>
#include <string_view>

namespace kvn {

constexpr char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

inline std::string Lower(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = Lower(c);
  return lower;
}

}  // namespace kvn
