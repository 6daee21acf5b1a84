#include "kernel/formats/inventor/inventor.h"
#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/shared/origin.h"

namespace kvn::kernel {

bool IsInventor(const Source& source) { return HoldsStream(source, "RSeStorage/"); }

FileInformation DescribeInventor(const Source& source) {
  constexpr uint32_t kName = 255, kVersion = 67, kSaved = 17;
  FileInformation information{.system = "Inventor", .program = "Inventor"};
  const CompoundFile file(source.Content());
  for (const std::string_view path : file.Paths()) {
    if (!path.starts_with('\5')) continue;
    const std::vector<FileProperty> properties = ReadProperties(file.Read(path).value_or(""));
    const std::string set = TextOf(properties, kName);
    if (set == "Design Tracking Properties") information.version = TextOf(properties, kVersion);
    if (set == "Design Tracking Control") information.time = TextOf(properties, kSaved);
  }
  return information;
}

std::optional<std::string> InventorPicture(const Source& source) {
  const CompoundFile file(source.Content());
  for (const std::string_view path : file.Paths()) {
    const std::string stream = path.starts_with('\5') ? file.Read(path).value_or("") : "";
    const size_t begin = stream.find("\x89PNG"), end = stream.rfind("IEND");
    constexpr size_t kLast = 8;
    if (begin < end && end != std::string::npos) return stream.substr(begin, end + kLast - begin);
  }
  return {};
}

}  // namespace kvn::kernel
