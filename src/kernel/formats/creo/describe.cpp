#include <sstream>

#include "base/text.h"
#include "kernel/formats/creo/creo.h"
#include "kernel/formats/creo/text.h"
#include "kernel/formats/shared/origin.h"

namespace kvn::kernel {

bool IsCreo(const Source& source) { return source.Head().starts_with("#UGC:"); }

// "#UGC:2 NEUTRAL 908 380 ...", and comments: "#Pro/Engineer TM Release 20.0 (c) 1988-97 ..."
FileInformation DescribeCreo(const Source& source) {
  const std::string_view head = source.Head();
  FileInformation information;
  std::istringstream first(std::string(head.substr(0, head.find('\n'))));
  std::string word;
  first >> word >> word >> information.version;
  const size_t name = head.find("#Pro/"), line_end = head.find('\n', name);
  if (name != head.npos) {
    const std::string_view line = head.substr(name + 1, line_end - name - 1);
    information.system = information.program = Trimmed(line.substr(0, line.find("(c)")));
  }
  if (head.find(" NEUTRAL ") > head.find('\n')) return information;
  const creo::Text text(head.substr(0, head.rfind('\n')));
  const std::vector<size_t> all = text.FieldsOf(0);
  const size_t stamp = all.empty() ? 0 : text.Find(all[0], "time_stamp");
  if (!stamp || !text.Has(stamp, "tm_year")) return information;
  const auto part = [&](std::string_view field) { return text.Has(stamp, field) ? text.Whole(stamp, field) : 0; };
  std::tm time{};
  time.tm_sec = part("tm_sec"), time.tm_min = part("tm_min"), time.tm_hour = part("tm_hour");
  time.tm_mday = part("tm_mday"), time.tm_mon = part("tm_mon"), time.tm_year = part("tm_year");
  information.time = TimeText(time);
  return information;
}

}  // namespace kvn::kernel
