// The font of Greek letters and signs, which few machines have: it keeps them in the places of other characters.
#pragma once

#include <string>
#include <string_view>

namespace kvn::kernel::fonts {

// The same text as every font has it, without signs that nobody knows.
std::string FromSymbolFont(std::string_view text);

}  // namespace kvn::kernel::fonts
