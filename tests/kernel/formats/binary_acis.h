// ACIS text made binary.
#pragma once

#include <cstdlib>
#include <sstream>
#include <string>

namespace kvn::kernel {

// The records of an ACIS text as binary files have them. Words of texts must not be parted.
inline std::string BinarySat(const std::string& text) {
  std::istringstream lines(text);
  std::string binary = "ACIS BinaryFile", line, word;
  const auto add = [&](char tag, const auto& value) {
    if (tag) binary += tag;
    binary.append(reinterpret_cast<const char*>(&value), sizeof value);
  };
  const auto add_text = [&](char tag, std::string_view text) {
    binary += tag;
    (binary += static_cast<char>(text.size())) += text;
  };
  std::getline(lines, line);
  for (std::istringstream numbers(line); numbers >> word;) add(0, std::stoi(word));
  while (std::getline(lines, line)) {
    bool is_first = true;
    for (std::istringstream words(line); words >> word; is_first = false) {
      const std::string rest = word.substr(1);
      size_t end = 0;
      if (word == "#") binary += '\x11';
      else if (word == "{" || word == "}") binary += word == "{" ? '\x0f' : '\x10';
      else if (word[0] == '$') add('\x0c', std::stoi(rest));
      else if (word[0] == '@') add_text('\x07', (words >> word, word));
      else if (is_first)
        for (; end < word.size(); ++end) {
          const size_t next = std::min(word.find('-', end), word.size());
          add_text(next < word.size() ? '\x0e' : '\x0d', word.substr(end, next - end));
          end = next;
        }
      else if (word == "reversed" || word == "F" || word == "double" || word == "T") binary += '\x0a';
      else if (word == "forward" || word == "I" || word == "single" || word == "forward_v" || word.starts_with("no_"))
        binary += '\x0b';
      else if (const char* const start = word.c_str(); std::strtod(start, nullptr) != 0 || word[0] == '0')
        add('\x06', std::strtod(start, nullptr));
      else add_text('\x0d', word);
    }
  }
  return binary;
}

}  // namespace kvn::kernel
