#include "base/stored_text.h"

#include "base/text.h"

namespace kvn {

std::string FromUtf16(std::string_view bytes) {
  std::u16string text;
  for (size_t at = 0; at + 2 <= bytes.size(); at += 2) {
    const auto low = static_cast<unsigned char>(bytes[at]), high = static_cast<unsigned char>(bytes[at + 1]);
    if (!low && !high) break;
    text += static_cast<char16_t>(high << 8 | low);
  }
  if (auto utf8 = Utf16ToUtf8(text)) return *std::move(utf8);
  std::erase_if(text, [](char16_t unit) { return unit >= 0xD800 && unit < 0xE000; });
  return Utf16ToUtf8(text).value_or("");
}

}  // namespace kvn
