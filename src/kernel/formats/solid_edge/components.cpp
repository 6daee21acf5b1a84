#include "kernel/formats/solid_edge/components.h"

#include "base/stored_text.h"
#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::solid_edge {
namespace {

// A path as Windows stores it: the short one, and the real one where it differs.
std::string ReadPath(Bytes& in) {
  constexpr uint16_t kMark = 0xDEAD;
  in.Take(18);
  const std::string_view bytes = in.Take(in.Get<uint32_t>());
  in.Take(2);
  if (in.Get<uint16_t>() != kMark) throw ReadFailure{};
  in.Take(20);
  const std::string_view real = in.Take(in.Get<uint32_t>());
  constexpr size_t kBeforeText = 6;
  if (real.size() > kBeforeText) return FromUtf16(real.substr(kBeforeText));
  return ToUtf8(bytes.substr(0, bytes.find('\0')));
}

// Behind the name stands a layer.
uint32_t NumberIn(Bytes details) try {
  details.Take(4);
  details.Take(details.Get<uint32_t>());
  details.Take(4);
  return details.Get<uint32_t>();
} catch (const Unreadable&) {  // older ones may end before
  return 0;
}

}  // namespace

ProductStructure ReadComponents(std::string_view attachments) {
  ProductStructure components;
  components.unit = 1000;
  Bytes in(attachments);
  in.Take(20);
  const uint32_t file_count = in.Get<uint32_t>(), component_count = in.Get<uint32_t>();
  in.Take(20);
  for (uint32_t i = 0; i < file_count; ++i) {
    const size_t product = components.ProductIn(ReadPath(in));
    if (in.Get<uint32_t>()) ReadPath(in);  // as seen from the assembly
    const uint32_t count = in.Get<uint32_t>();
    in.Take(12);
    for (uint32_t k = 0; k < count; ++k) {
      ProductStructure::Use& use = components.roots.emplace_back();
      use.product = product;
      for (double& value : use.place.m) value = in.Get<double>();
      in.Take(48);  // its box
      Bytes details(in.Take(in.Get<uint32_t>()));
      use.name = FromUtf16(details.Take(details.Get<uint32_t>()));
      use.number = NumberIn(details);
    }
  }
  if (components.roots.size() != component_count) throw ReadFailure{};
  return components;
}

}  // namespace kvn::kernel::solid_edge
