#include "kernel/formats/catia/feature_bodies.h"

#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

// A list of what can be selected of each feature, with the body that it has made. Its entries tell their size.
std::unordered_map<uint32_t, uint32_t> BodiesOfFeatures(const File& part) {
  constexpr uint8_t kWideCounts = 0x0c;
  constexpr uint16_t kEntry = 2, kBody = 4;
  std::unordered_map<uint32_t, uint32_t> bodies;
  const std::string container = part.ReadContainer("CATMFBRP").value_or("");
  try {
    Bytes in(container);
    const auto version = in.Get<uint8_t>();
    in.Pass(6);
    for (auto left = in.Get<uint32_t>(); left > 0 && in.Get<uint16_t>() == kEntry; --left) {
      in.Pass(4);
      Bytes entry(in.Take(in.Get<uint32_t>()));
      entry.Pass(11);  // when it was made
      const auto feature = entry.Get<uint32_t>();
      entry.Pass(1);
      entry.Pass(4 * size_t{version < kWideCounts ? entry.Get<uint16_t>() : entry.Get<uint32_t>()} + 4);
      if (entry.Get<uint16_t>() == kBody) bodies[feature] = entry.Get<uint32_t>();
    }
  } catch (const Unreadable&) {  // what comes before the damage is sound
  }
  return bodies;
}

}  // namespace kvn::kernel::catia
