#include <kvnlibs/references.hpp>

#include "base/text.h"
#include "frame/convert.h"
#include "kernel/fonts/font_manager.h"

using namespace kvn;

KVNResultCode KVNMiscGetEnglishFontNameFromLocalFontName(const char16_t* local_name, char*& english_name) {
  return Enter([&] {
    Require(kernel::fonts::LoadFonts(), KVN_ERROR);
    const auto english = kernel::fonts::FindEnglishFontName(Utf16ToUtf8(local_name ? local_name : u"").value_or(""));
    Require(english.has_value(), KVN_ERROR);
    english_name = CopyText(*english);
  });
}
