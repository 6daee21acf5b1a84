#include "kernel/fonts/symbol_font.h"

#include <algorithm>
#include <iterator>

#include "kernel/fonts/reading_order.h"

namespace kvn::kernel::fonts {

std::string FromSymbolFont(std::string_view text) {
  constexpr std::string_view kLetters[] = {"Α", "Β", "Χ", "Δ", "Ε", "Φ", "Γ", "Η", "Ι", "ϑ", "Κ", "Λ", "Μ", "Ν", "Ο",
                                           "Π", "Θ", "Ρ", "Σ", "Τ", "Υ", "ς", "Ω", "Ξ", "Ψ", "Ζ", "[", "∴", "]", "⊥",
                                           "_", "‾", "α", "β", "χ", "δ", "ε", "φ", "γ", "η", "ι", "ϕ", "κ", "λ", "μ",
                                           "ν", "ο", "π", "θ", "ρ", "σ", "τ", "υ", "ϖ", "ω", "ξ", "ψ", "ζ"};
  constexpr std::pair<char32_t, std::string_view> kSigns[] = {
      {0xA3, "≤"}, {0xA5, "∞"}, {0xB0, "°"}, {0xB1, "±"}, {0xB3, "≥"}, {0xB4, "×"},
      {0xB5, "∝"}, {0xB6, "∂"}, {0xB7, "•"}, {0xB8, "÷"}, {0xB9, "≠"}, {0xBA, "≡"},
      {0xBB, "≈"}, {0xC6, "∅"}, {0xD0, "∠"}, {0xD6, "√"}, {0xE5, "∑"}, {0xF2, "∫"}};
  std::string result;
  for (char32_t character : CharactersOf(text)) {
    if (character >= 0xF020 && character <= 0xF0FF) character -= 0xF000;   // where such fonts keep their own signs
    if (character >= U'А' && character <= U'я') character -= U'А' - 0xC0;  // as Russian machines read them
    const auto* const sign = std::ranges::find(kSigns, character, &std::pair<char32_t, std::string_view>::first);
    if (character >= 'A' && character < 'A' + std::size(kLetters)) result += kLetters[character - 'A'];
    else if (sign != std::end(kSigns)) result += sign->second;
    else if (character < 128) result += static_cast<char>(character);
  }
  return result;
}

}  // namespace kvn::kernel::fonts
