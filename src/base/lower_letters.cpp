#include "base/lower_letters.h"

#include <locale.h>
#include <wctype.h>

#include <algorithm>
#include <optional>

#include "base/lower_case.h"
#include "base/text.h"

namespace kvn {

std::string LowerLetters(std::string_view text) {
  // Whatever the host's own locale is.
  static const locale_t kLetters = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  std::optional<std::u16string> letters = Utf8ToUtf16(text);
  if (!letters || !kLetters) return Lower(text);
  std::ranges::transform(*letters, letters->begin(),
                         [](char16_t c) { return static_cast<char16_t>(towlower_l(c, kLetters)); });
  return Utf16ToUtf8(*letters).value_or(Lower(text));
}

}  // namespace kvn
