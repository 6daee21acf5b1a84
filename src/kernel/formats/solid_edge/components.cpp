#include "kernel/formats/solid_edge/components.h"

#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/little_endian.h"

namespace kvn::kernel::solid_edge {
namespace {

class Input {
 public:
  explicit Input(std::string_view bytes) : bytes_(bytes) {}

  std::string_view Bytes(size_t count) {
    if (count > bytes_.size()) throw ReadFailure{};
    const std::string_view bytes = bytes_.substr(0, count);
    bytes_.remove_prefix(count);
    return bytes;
  }
  template <class T>
  T Number() {
    return LittleEndian<T>(Bytes(sizeof(T)), 0);
  }
  uint32_t Whole() { return Number<uint32_t>(); }

 private:
  std::string_view bytes_;
};

std::string FromUtf16(std::string_view bytes) {
  std::u16string text;
  for (size_t at = 0; at + 2 <= bytes.size(); at += 2) text += LittleEndian<char16_t>(bytes, at);
  return Utf16ToUtf8(text.substr(0, text.find(u'\0'))).value_or("");
}

// A path as Windows stores it: the short one, and the real one where it differs.
std::string ReadPath(Input& in) {
  constexpr uint16_t kMark = 0xDEAD;
  in.Bytes(18);
  const std::string_view bytes = in.Bytes(in.Whole());
  in.Bytes(2);
  if (in.Number<uint16_t>() != kMark) throw ReadFailure{};
  in.Bytes(20);
  const std::string_view real = in.Bytes(in.Whole());
  constexpr size_t kBeforeText = 6;
  if (real.size() > kBeforeText) return FromUtf16(real.substr(kBeforeText));
  return ToUtf8(bytes.substr(0, bytes.find('\0')));
}

}  // namespace

std::vector<Component> ReadComponents(std::string_view attachments) {
  std::vector<Component> components;
  Input in(attachments);
  in.Bytes(20);
  const uint32_t file_count = in.Whole(), component_count = in.Whole();
  in.Bytes(20);
  for (uint32_t i = 0; i < file_count; ++i) {
    const std::string file = ReadPath(in);
    if (in.Whole()) ReadPath(in);  // as seen from the assembly
    const uint32_t count = in.Whole();
    in.Bytes(12);
    for (uint32_t k = 0; k < count; ++k) {
      Component& component = components.emplace_back();
      component.file = file;
      for (double& value : component.place.m) value = in.Number<double>();
      in.Bytes(48);  // its box
      Input details(in.Bytes(in.Whole()));
      component.name = FromUtf16(details.Bytes(details.Whole()));
    }
  }
  if (components.size() != component_count) throw ReadFailure{};
  return components;
}

}  // namespace kvn::kernel::solid_edge
