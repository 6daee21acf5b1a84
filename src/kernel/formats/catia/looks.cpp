/*
 * Decodes the colour, alpha and flags in the few bytes of a stored look.
 */
#include "kernel/formats/catia/looks.h"

namespace kvn::kernel::catia {

// Behind a mark: which values follow, and these.
void ReadLook(std::string_view stored, Look& look, uint8_t wanted) {
  const uint8_t told = ByteAt(stored, 1);
  const auto share = [&](size_t at) { return ByteAt(stored, at) / 255.f; };
  if (told & wanted & HasColor) look.color = Color{share(2), share(3), share(4)};
  // Alpha moves from byte 2 to byte 5 behind a stored colour, even when that colour isn't wanted.
  if (told & wanted & HasAlpha) look.alpha = share(told & HasColor ? 5 : 2);
}

uint8_t ByteAt(std::string_view stored, size_t at) {
  return at < stored.size() ? static_cast<uint8_t>(stored[at]) : uint8_t{0};
}

}  // namespace kvn::kernel::catia
