#include "base/lower_letters.h"

#include <algorithm>
#include <optional>

#include "base/lower_case.h"
#include "base/text.h"

namespace kvn {
namespace {

// Capitals stand in blocks before their small letters, or each right before its own.
char16_t LowerLetter(char16_t c) {
  const auto within = [c](char16_t first, char16_t last) { return c >= first && c <= last; };
  const auto moved = [c](int distance) { return static_cast<char16_t>(c + distance); };
  if (c < 0x80) return static_cast<unsigned char>(Lower(static_cast<char>(c)));
  if ((within(0xC0, 0xDE) && c != 0xD7) || within(0x391, 0x3A9) || within(0x410, 0x42F)) return moved(0x20);
  if (within(0x388, 0x38A)) return moved(0x25);
  if (within(0x400, 0x40F)) return moved(0x50);
  switch (c) {
    case 0x130:
      return 'i';
    case 0x178:
      return 0xFF;
    case 0x386:
      return 0x3AC;
    case 0x38C:
      return 0x3CC;
    case 0x38E:
    case 0x38F:
      return moved(0x3F);
    default:
      break;
  }
  if (within(0x139, 0x148) || within(0x179, 0x17E)) return moved(c & 1);
  const bool is_pair = within(0x100, 0x137) || within(0x14A, 0x177) || within(0x460, 0x481) || within(0x48A, 0x4BF) ||
                       within(0x4D0, 0x52F) || within(0x1E00, 0x1E95) || within(0x1EA0, 0x1EFF);
  return is_pair ? moved(~c & 1) : c;
}

}  // namespace

std::string LowerLetters(std::string_view text) {
  std::optional<std::u16string> letters = Utf8ToUtf16(text);
  if (!letters) return Lower(text);
  std::ranges::transform(*letters, letters->begin(), LowerLetter);
  return Utf16ToUtf8(*letters).value_or(Lower(text));
}

}  // namespace kvn
