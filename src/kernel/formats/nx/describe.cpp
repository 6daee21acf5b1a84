/*
 * Recognises NX parts and tells their program, version, time and preview without building any
 * geometry. DescribeNx gets the program from the model's stream through ProgramOf and cuts the
 * version out of that name.
 */
#include <algorithm>

#include "base/text.h"
#include "kernel/formats/nx/file.h"
#include "kernel/formats/nx/nx.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel {
namespace {

using namespace nx;

// The programs that saved a part leave their names in its model, each between zeros: "NX 2312.4001 ". The last counts.
std::string ProgramOf(std::string_view model) {
  constexpr size_t kLongest = 40;
  // Searching backwards makes the last name win. A match at 0 ends the loop, before at - 1 could
  // wrap around.
  for (size_t at = model.rfind("NX"); at != model.npos && at > 0; at = model.rfind("NX", at - 1)) {
    const std::string_view rest = model.substr(at + 2, kLongest);
    const size_t digit = rest.starts_with(' ') ? 1 : 0, end = rest.find('\0');
    // Up to the zero only digits, dots and spaces may follow, and at least one of them.
    if (end == rest.npos || end <= digit ||
        rest.substr(digit, end - digit).find_first_not_of("0123456789. ") != rest.npos)
      continue;
    size_t begin = at;  // translators name themselves first
    while (begin > 0 && at - begin < kLongest && model[begin - 1] >= ' ' && model[begin - 1] < 127) --begin;
    return std::string(Trimmed(model.substr(begin, at + 2 + end - begin)));
  }
  return {};
}

}  // namespace

bool IsNx(const Source& source) { return source.Head().starts_with("SPLMSSTR") || HoldsStream(source, "UG_PART/"); }

FileInformation DescribeNx(const Source& source) {
  const File file(source.Content());
  FileInformation information{.system = "NX", .program = ProgramOf(file.Read("UG_PART/UG_PART"))};
  const std::string& program = information.program;
  // "NX 2312.4001" gives "2312.4001". A name that isn't empty always contains "NX".
  if (program.empty()) information.program = information.system;
  else information.version = Trimmed(std::string_view(program).substr(program.rfind("NX") + 2));
  const std::string streams = file.Read("qafmetadata");
  // The greatest time is kept, so the order of the entries doesn't matter.
  for (XmlReader xml(streams); xml.Next();)
    if (xml.IsStart("modifyTime")) information.time = std::max(information.time, xml.Content());
  return information;
}

std::optional<std::string> NxPicture(const Source& source) { return File(source.Content()).Read("images/preview"); }

}  // namespace kvn::kernel
