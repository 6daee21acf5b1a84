#include "kernel/formats/3mf/attribute_names.h"

#include <charconv>
#include <cstdio>
#include <optional>

#include "base/text.h"

namespace kvn::kernel {
namespace {

constexpr size_t kCodeSize = 7;  // "_x0020_"

// At the beginning of the text.
std::optional<char16_t> CodeIn(std::u16string_view text) {
  if (text.size() < kCodeSize || !text.starts_with(u"_x") || text[kCodeSize - 1] != '_') return {};
  const std::string digits(text.begin() + 2, text.begin() + kCodeSize - 1);
  uint16_t code = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), code, 16);
  return error == std::errc() && end == digits.data() + digits.size() ? std::optional<char16_t>(code) : std::nullopt;
}

bool IsLetter(char16_t c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_'; }
bool IsInner(char16_t c) { return (c >= '0' && c <= '9') || c == '-' || c == '.'; }

}  // namespace

std::string MetadataNameOf(std::string_view title) {
  const std::u16string text = Utf8ToUtf16(ToUtf8(title)).value_or(u"");
  std::string name = std::string(kAttributePrefix) + ':';
  for (size_t i = 0; i < text.size(); ++i) {
    const bool may_stand = IsLetter(text[i]) || (i > 0 && IsInner(text[i]));
    if (may_stand && !CodeIn(std::u16string_view(text).substr(i))) {
      name += static_cast<char>(text[i]);
      continue;
    }
    char code[kCodeSize + 1];
    std::snprintf(code, sizeof code, "_x%04X_", static_cast<unsigned>(text[i]));
    name += code;
  }
  return name;
}

std::string TitleOfMetadata(std::string_view name) {
  const std::string own = std::string(kAttributePrefix) + ':';
  if (!name.starts_with(own)) return std::string(name);
  const std::u16string text = Utf8ToUtf16(name.substr(own.size())).value_or(u"");
  std::u16string title;
  for (size_t i = 0; i < text.size(); ++i) {
    const std::optional<char16_t> code = CodeIn(std::u16string_view(text).substr(i));
    title += code.value_or(text[i]);
    if (code) i += kCodeSize - 1;
  }
  return Utf16ToUtf8(title).value_or(std::string(name));
}

}  // namespace kvn::kernel
