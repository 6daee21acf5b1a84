#include "dump/xml/trace_file.h"

#include <cstdlib>

#include "base/console.h"
#include "base/report.h"
#include "dump/xml/entity_elements.h"

namespace kvn::xml {
namespace {

std::string Variable(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "(null)";
}

bool Save(const std::string& path, const std::function<void(XmlWriter&)>& write) try {
  OutputFile file(path);
  if (!file.IsOpen()) return false;
  TextOutput output(file);
  XmlWriter xml(output, "    ");
  write(xml);
  output.Flush();
  return file.Commit();
} catch (const WriteFailure&) {
  return false;
}

}  // namespace

void WriteTraceFile(const std::string& path, const std::vector<std::string>& comments,
                    const std::function<void(XmlWriter&)>& write) {
  const bool is_saved = Save(path, [&](XmlWriter& xml) {
    for (const std::string& comment : comments) xml.Comment(comment);
    xml.Element("PRC", [&] { write(xml); });
  });
  const std::string outcome = (is_saved ? "XML trace file saved as " : "Cannot create XML trace file ") + path;
  PrintLine(outcome);
  Report(Severity::Message, outcome + '\n');
}

std::string ComputerComment() {
  return "process started under OS " + Variable("OS") + " on machine " + Variable("COMPUTERNAME");
}

std::string VersionComment(int32_t major, int32_t minor) {
  return "Version " + std::to_string(major) + '.' + std::to_string(minor);
}

void WriteNumbers(const char* element, std::initializer_list<double> numbers, XmlWriter& xml) {
  xml.Element(element, [&] { xml.Text(Joined(numbers, 6) + ' '); });
}

}  // namespace kvn::xml
