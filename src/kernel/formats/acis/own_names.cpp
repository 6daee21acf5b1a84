/*
 * Turns names into single words and back, byte by byte. Since the percent sign is itself spelled
 * as a code, NameFrom gives back exactly what Spelled was given.
 */
#include "kernel/formats/acis/own_names.h"

#include <charconv>

namespace kvn::kernel::acis {

std::string Spelled(std::string_view name) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string word;
  for (const char c : name) {
    const auto byte = static_cast<unsigned char>(c);
    // Setting 0x20 turns capitals into small letters: 0x41 becomes 0x61.
    const bool is_plain = (byte | 0x20) >= 'a' && (byte | 0x20) <= 'z';
    if (is_plain || (byte >= '0' && byte <= '9') || byte == '_' || byte == '-' || byte == '.') word += c;
    else word.append({'%', kDigits[byte >> 4], kDigits[byte & 15]});
  }
  return word;
}

std::string NameFrom(std::string_view word) {
  std::string name;
  for (size_t i = 0; i < word.size(); ++i) {
    unsigned char byte = 0;
    const char* const code = word.data() + i + 1;
    // A percent sign without two hex digits after it is kept as it is.
    if (word[i] == '%' && i + 2 < word.size() && std::from_chars(code, code + 2, byte, 16).ptr == code + 2)
      name += static_cast<char>(byte), i += 2;
    else name += word[i];
  }
  return name;
}

}  // namespace kvn::kernel::acis
