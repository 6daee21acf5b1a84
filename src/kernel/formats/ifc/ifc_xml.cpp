#include "kernel/formats/ifc/ifc_xml.h"

#include <unordered_map>

#include "base/xml.h"
#include "kernel/model/bim.h"

namespace kvn::kernel {
namespace {

class Writer {
 public:
  std::string Write(const BimData& data) {
    const BimRoot& project = *data.objects.front();
    std::string more;
    AddAttribute("LongName", project.long_name, more);
    AddAttribute("Phase", project.phase, more);
    NumberOf(&project, more);
    for (const auto& relationship : data.relationships) AddRelationship(*relationship);
    return "<ifcXML>\n" + Element("Objects", objects_, 1) + Element("Relationships", relationships_, 1) + "</ifcXML>\n";
  }

 private:
  static std::string Indent(int depth) { return std::string(4 * depth, ' '); }

  // The tag may have attributes; what stands below comes with its indentation.
  static std::string Element(const std::string& tag, const std::string& below, int depth) {
    if (below.empty()) return Indent(depth) + '<' + tag + " />\n";
    return Indent(depth) + '<' + tag + ">\n" + below + Indent(depth) + "</" + tag.substr(0, tag.find(' ')) + ">\n";
  }

  static void AddAttribute(const char* name, const std::string& value, std::string& tag) {
    if (!value.empty()) tag.append(" ").append(name).append("=\"").append(XmlText(value)) += '"';
  }

  std::string TagOf(const BimRoot& object) {
    std::string tag = object.type_name;
    AddAttribute("id", std::to_string(++last_number_), tag);
    AddAttribute("GlobalId", object.global_id.empty() ? "error" : object.global_id, tag);
    AddAttribute("Name", object.name(), tag);
    AddAttribute("Description", object.description, tag);
    return tag;
  }

  // Objects are written when they are first reached. 0 for one without an identifier, which can't be referred to.
  int NumberOf(const BimRoot* object, const std::string& more = {}) {
    if (!object || object->global_id.empty()) return 0;
    const auto [known, is_new] = numbers_.try_emplace(object->global_id, last_number_ + 1);
    if (is_new) objects_ += Element(TagOf(*object) + more, {}, 2);
    return known->second;
  }

  std::string Reference(const BimRoot* object) {
    const int number = NumberOf(object);
    return number ? Element(object->type_name + " ref=\"" + std::to_string(number) + '"', {}, 4) : std::string();
  }

  void AddRelationship(const BimRelationship& relationship) {
    const std::string tag = TagOf(relationship);
    const std::string relating = Reference(relationship.relating.get());
    std::string related;
    for (const auto& object : relationship.related) related += Reference(object.get());
    relationships_ += Element(tag, Element("RelatingObject", relating, 3) + Element("RelatedObjects", related, 3), 2);
  }

  int last_number_ = 0;
  std::unordered_map<std::string, int> numbers_;  // by GlobalId
  std::string objects_, relationships_;
};

}  // namespace

std::string IfcXmlOf(const BimData& data) { return data.objects.empty() ? std::string() : Writer().Write(data); }

}  // namespace kvn::kernel
