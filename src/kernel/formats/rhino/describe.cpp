// What a file says of itself, in the table that comes first.
#include "kernel/formats/rhino/chunk.h"
#include "kernel/formats/rhino/rhino.h"
#include "kernel/formats/shared/origin.h"

namespace kvn::kernel {
namespace {

using namespace rhino;

// Calls f(entry) for each property.
template <class F>
void ForEachProperty(const Source& source, F&& f) {
  constexpr uint32_t kProperties = 0x10000014;
  constexpr size_t kHead = 32;
  const std::string_view content = source.Content();
  const Release release{FormatOf(content), 0, source.budget().unpacked};
  // Taking the smaller of the two keeps substr from throwing when the content is shorter than the
  // head; what remains is empty then.
  Chunk rest(release, content.substr(std::min(kHead, content.size())));
  rest.PassChunk();  // a comment
  Chunk table = rest.Next();
  // Another kind of table in this place ends the walk before it starts: f isn't called, and the
  // callers return what they began with.
  while (table.type == kProperties && table.HasChunk()) {
    Chunk entry = table.Next();
    if (entry.type == kEndOfTable) return;
    f(entry);
  }
}

// Who changed it, and when that was for the last time.
std::string LastChange(Chunk& history) {
  history.ReadVersion();
  std::tm time{};
  // Each round passes over a name and takes eight numbers. The second round overwrites the first,
  // so the second time in the record remains.
  for (int i = 0; i < 2; ++i) {
    history.Text();
    for (int* const part : {&time.tm_sec, &time.tm_min, &time.tm_hour, &time.tm_mday, &time.tm_mon, &time.tm_year,
                            &time.tm_wday, &time.tm_yday})
      *part = history.Whole();
  }
  // Days of a month count from 1, so a zero here means that no time was stored, and the text stays
  // empty.
  return time.tm_mday > 0 ? TimeText(time) : std::string();
}

}  // namespace

bool IsRhino(const Source& source) { return source.Head().starts_with(kMark); }

FileInformation DescribeRhino(const Source& source) {
  constexpr uint32_t kHistory = 0x20008021, kProgram = 0x20008024;
  const int format = FormatOf(source.Head());
  // From 50 on, formats count in tens: 4 gives "4", while 60 gives "6".
  FileInformation information{.version = std::to_string(format < 50 ? format : format / 10)};
  ForEachProperty(source, [&](Chunk& entry) {
    if (entry.type == kHistory) information.time = LastChange(entry);
    if (entry.type != kProgram) return;
    entry.ReadVersion();
    information.system = information.program = entry.Text();
  });
  return information;
}

std::optional<std::string> RhinoPicture(const Source& source) {
  constexpr uint32_t kPicture = 0x20008025;
  constexpr size_t kHeader = 40;
  std::optional<std::string> picture;
  ForEachProperty(source, [&](Chunk& entry) {
    if (entry.type != kPicture) return;
    std::string bitmap(entry.Take(kHeader));
    bitmap += entry.Unpacked();  // its colours and rows, or the colours alone
    // The second packed chunk is optional. Header and unpacked parts are joined in the order of
    // the file before BitmapFile gets them.
    if (entry.HasChunk()) bitmap += entry.Unpacked();
    picture = BitmapFile(bitmap);
  });
  return picture;
}

}  // namespace kvn::kernel
