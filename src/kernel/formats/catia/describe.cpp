/*
 * Tells whether a source is a CATIA file, and reads its version, time and preview without loading
 * the model. The description comes from searching the bytes of one container for names of
 * properties; what isn't found leaves its field as it was.
 */
#include "kernel/formats/catia/catia.h"
#include "kernel/formats/catia/file.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/origin.h"

namespace kvn::kernel {
namespace {

using namespace catia;
using std::string_view_literals::operator""sv;

// Of a list of properties: its name, its type, its value.
std::string_view ValueBehind(std::string_view name, std::string_view properties) {
  // Skips the name and four bytes of type: a name of 15 bytes at 10 has its value at 29. The
  // minimum keeps substr from throwing where the list ends early.
  const size_t at = properties.find(name);
  return at == properties.npos ? "" : properties.substr(std::min(at + name.size() + 4, properties.size()));
}

// "<Release>19/<Release>"
std::string Between(std::string_view mark, std::string_view text) {
  // The value ends at the first "/<" behind the mark. If either is missing, the result is empty.
  const size_t begin = text.find(mark), end = begin == text.npos ? begin : text.find("/<", begin);
  if (end == text.npos) return {};
  return std::string(text.substr(begin + mark.size(), end - begin - mark.size()));
}

}  // namespace

bool IsCatia(const Source& source) { return File::IsOne(source.Head()); }
bool IsCgr(const Source& source) { return IsCatia(source) && source.extension() == ".cgr"; }

FileInformation DescribeCatia(const Source& source) {
  FileInformation information{.system = "CATIA V5", .program = "CATIA V5"};
  const std::string properties = File(source.Content()).Read("CATIA1/\3CATPropertySets").value_or("");
  // The limit keeps the marks from being found in properties much further on.
  const std::string_view saved = ValueBehind("LastSaveVersion", properties).substr(0, 200);
  const std::string release = Between("<Release>", saved), service_pack = Between("<ServicePack>", saved);
  if (!release.empty()) {
    // Version 5, release 19 and service pack 4 give "V5R19" and "CATIA V5R19 SP4".
    information.version = "V" + Between("<Version>", saved) + "R" + release;
    information.program = "CATIA " + information.version;
    if (!service_pack.empty()) information.program += " SP" + service_pack;
  }
  // A time of 0 counts as not told.
  if (const auto time = LittleEndian<uint32_t>(ValueBehind("OMBDocument_0001", properties), 0))
    information.time = TimeText(int64_t{time});
  return information;
}

std::optional<std::string> CatiaPicture(const Source& source) {
  constexpr size_t kBeforePicture = 4;
  auto picture = File(source.Content()).Read("CATIA1/\5CATPreview");
  if (!picture || picture->size() <= kBeforePicture) return {};
  return picture->substr(kBeforePicture);
}

}  // namespace kvn::kernel
