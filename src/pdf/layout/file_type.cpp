#include "pdf/layout/file_type.h"

#include <pugixml.hpp>
#include <sstream>

#include "base/files.h"
#include "base/lower_case.h"

namespace kvn::pdf {

std::string FileTypeName(const std::string& extension) {
  const std::string folder = "/usr/share/mime/";
  // Lines such as "50:model/step:*.stp", the best ones first.
  std::istringstream patterns(ReadFile(folder + "globs2").value_or(""));
  const std::string pattern = ":*" + Lower(extension);
  for (std::string line; !extension.empty() && std::getline(patterns, line);) {
    const size_t start = line.find(':') + 1;
    if (line.starts_with('#') || !line.ends_with(pattern) || line.find(':', start) + pattern.size() != line.size())
      continue;
    pugi::xml_document type;
    type.load_string(
        ReadFile(folder + line.substr(start, line.size() - pattern.size() - start) + ".xml").value_or("").c_str());
    for (const pugi::xml_node& comment : type.first_child().children("comment"))
      if (!comment.attribute("xml:lang")) return comment.text().get();
  }
  return "TYPE OF FILE NOT FOUND";
}

}  // namespace kvn::pdf
