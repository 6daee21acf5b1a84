#include "base/xml.h"

#include <cstdint>

namespace kvn {

std::string XmlText(std::string_view text) {
  std::string result;
  for (const char c : text) {
    if (c == '&') result += "&amp;";
    else if (c == '<') result += "&lt;";
    else if (c == '>') result += "&gt;";
    else if (c == '"') result += "&quot;";
    else if (static_cast<uint8_t>(c) >= 0x20 || c == '\t' || c == '\n') result += c;  // others may not stand in XML
  }
  return result;
}

}  // namespace kvn
