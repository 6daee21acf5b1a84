// What the global section of a file says of its origin.
#include <algorithm>
#include <charconv>
#include <vector>

#include "base/text.h"
#include "kernel/formats/iges/iges.h"

namespace kvn::kernel {
namespace {

// The parameters of the global section: numbers, and texts like "4Hbolt".
std::vector<std::string> GlobalParameters(std::string_view file) {
  std::string section;
  for (size_t line = 0; line + 73 < file.size() && (file[line + 72] == 'S' || file[line + 72] == 'G');) {
    if (file[line + 72] == 'G') section += file.substr(line, 72);
    const size_t end = file.find('\n', line);
    line = end == std::string_view::npos ? file.size() : end + 1;
  }
  const char separator = section.starts_with("1H") && section.size() > 2 ? section[2] : ',';
  std::vector<std::string> parameters;
  for (size_t at = 0; at < section.size();) {
    size_t length = 0;
    const char* const begin = section.data() + std::min(section.find_first_not_of(' ', at), section.size() - 1);
    const char* const end = std::from_chars(begin, section.data() + section.size(), length).ptr;
    if (end != begin && end != section.data() + section.size() && *end == 'H') {
      const size_t start = end + 1 - section.data();
      parameters.push_back(section.substr(start, length));
      at = section.find(separator, std::min(start + length, section.size()));
    } else {
      const size_t next = section.find(separator, at);
      parameters.emplace_back(Trimmed(std::string_view(section).substr(at, next - at)));
      at = next;
    }
    if (at == std::string_view::npos) break;
    ++at;
  }
  return parameters;
}

}  // namespace

FileInformation DescribeIges(const Source& source) {
  enum { System = 4, Program = 5, Time = 17, Version = 22 };
  std::vector<std::string> parameters = GlobalParameters(source.Head());
  parameters.resize(std::max<size_t>(parameters.size(), Version + 1));
  FileInformation information{ToUtf8(parameters[System]), ToUtf8(parameters[Program]), {}, ToUtf8(parameters[Time])};
  // 8 to 11 stand for 5.0 to 5.3; what came before has names of standards.
  int flag = 0;
  const std::string& version = parameters[Version];
  std::from_chars(version.data(), version.data() + version.size(), flag);
  if (flag >= 8 && flag <= 11) information.version = "5." + std::to_string(flag - 8);
  return information;
}

}  // namespace kvn::kernel
