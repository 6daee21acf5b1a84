// Conversions of text for the host.
#include <kvnlibs/misc.h>

#include <algorithm>

#include "base/text.h"
#include "frame/entry.h"

using namespace kvn;

KVNResultCode KVNMiscUTF8ToUTF16(const char* utf8, uint16_t* utf16) {
  return Enter([&] {
    Require(utf8 && utf16, KVN_INVALID_ENTITY_NULL);
    *utf16 = 0;
    // The whole text is converted before more than the first unit is written, so input that can't
    // be converted leaves the host with an empty text, not with half of one.
    const auto text = Utf8ToUtf16(utf8);
    Require(text.has_value(), KVN_ERROR);
    // The extra one copies the terminating zero: "abc" writes four units. The size of the buffer
    // is never passed, so the host must have made it large enough.
    std::copy_n(text->c_str(), text->size() + 1, utf16);
  });
}

KVNResultCode KVNMiscUTF16ToUTF8(const uint16_t* utf16, char* utf8) {
  return Enter([&] {
    Require(utf16 && utf8, KVN_INVALID_ENTITY_NULL);
    *utf8 = 0;
    const auto text = Utf16ToUtf8(reinterpret_cast<const char16_t*>(utf16));
    Require(text.has_value(), KVN_ERROR);
    std::copy_n(text->c_str(), text->size() + 1, utf8);
  });
}

KVNResultCode KVNMiscUTF8ToUnicode(const char* utf8, uint16_t* utf16) { return KVNMiscUTF8ToUTF16(utf8, utf16); }
KVNResultCode KVNMiscUnicodeToUTF8(const uint16_t* utf16, char* utf8) { return KVNMiscUTF16ToUTF8(utf16, utf8); }
