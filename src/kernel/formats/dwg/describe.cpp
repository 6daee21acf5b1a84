// What a drawing says of itself stands in the open, while nearly all else is packed.
#include <algorithm>

#include "base/text.h"
#include "kernel/formats/dwg/bits.h"
#include "kernel/formats/dwg/drawing.h"
#include "kernel/formats/dwg/dwg.h"
#include "kernel/formats/shared/origin.h"

namespace kvn::kernel {
namespace {

using namespace dwg;

// A note of the program about itself: <ProductInformation name ="AutoCAD" build_version=..., in letters of one byte or
// two, and with the quotes marked or not.
std::string ProgramOf(std::string_view content) {
  constexpr std::string_view kMark = "ProductInformation name";
  constexpr size_t kLongest = 200;
  std::string wide;
  for (const char letter : kMark) wide += letter, wide += '\0';
  const size_t at = std::min(content.find(kMark), content.find(wide));
  if (at == content.npos) return {};
  std::string note(content.substr(at, kLongest));
  std::erase(note, '\0');
  std::erase(note, '\\');
  const size_t begin = std::min(note.find('"'), note.size() - 1) + 1;
  return ToUtf8(note.substr(begin, note.find('"', begin) - begin));
}

// Behind texts with the author and others, and the time that was spent: when it was made and when it was saved.
std::string TimeOf(std::string_view content, Release release) {
  constexpr size_t kPlace = 0x20, kTexts = 8, kSpentAndMade = 16;
  if (release < R2004 || release == R2007) return {};  // the former have no such section, the latter packs it
  size_t at = At<uint32_t>(content, kPlace);
  for (size_t i = 0; i < kTexts; ++i) at += 2 + size_t{At<uint16_t>(content, at)} * (release < R2007 ? 1 : 2);
  at += kSpentAndMade;
  return TimeOfJulianDay(At<int32_t>(content, at), At<int32_t>(content, at + 4));
}

}  // namespace

bool IsDwg(const Source& source) { return IsDrawing(source.Head()); }

FileInformation DescribeDwg(const Source& source) {
  const std::string_view content = source.Content();
  FileInformation information{.version = std::string(content.substr(0, 6))};
  information.system = information.program = ProgramOf(content);
  int release = 0;
  for (const char digit : Part(content, 2, 4)) release = 10 * release + digit - '0';
  information.time = TimeOf(content, static_cast<Release>(release));
  return information;
}

// A list of pictures, each with its kind, its place and its size.
std::optional<std::string> DwgPicture(const Source& source) {
  enum : uint8_t { Bitmap = 2, Png = 6 };
  constexpr size_t kPlace = 13, kCount = 20, kEntry = 9;
  const std::string_view content = source.Content();
  const size_t list = At<uint32_t>(content, kPlace);
  for (size_t i = 0; i < At<uint8_t>(content, list + kCount); ++i) {
    const size_t entry = list + kCount + 1 + i * kEntry;
    const auto kind = At<uint8_t>(content, entry);
    if (kind != Bitmap && kind != Png) continue;
    const std::string_view picture = Part(content, At<uint32_t>(content, entry + 1), At<uint32_t>(content, entry + 5));
    return kind == Png ? std::string(picture) : BitmapFile(picture);
  }
  return {};
}

}  // namespace kvn::kernel
