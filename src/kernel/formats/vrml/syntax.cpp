#include "kernel/formats/vrml/syntax.h"

#include "base/xml.h"

namespace kvn::kernel {

void NodeOutput::BeginFile() {
  output_
      << (is_xml_
              ? "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<X3D profile=\"Interchange\" version=\"3.0\">\n<Scene>\n"
              : "#VRML V2.0 utf8\n");
}

void NodeOutput::EndFile() {
  if (is_xml_) output_ << "</Scene>\n</X3D>\n";
  output_.Flush();
}

// To where a node may stand.
void NodeOutput::Enter(std::string_view role) {
  if (is_xml_) {
    if (is_tag_open_) output_ << ">\n";
    is_tag_open_ = false;
    return;
  }
  if (open_.empty()) return;
  Level& above = open_.back();
  if (role != "children") output_ << role << ' ';
  else if (!std::exchange(above.has_children, true)) output_ << "children [\n";
}

void NodeOutput::Begin(std::string_view role, std::string_view type, std::string_view name) {
  Enter(role);
  if (is_xml_) {
    output_ << '<' << type;
    if (!name.empty()) output_ << " DEF=\"" << XmlText(name) << '"';
    if (role == "value") output_ << " containerField=\"value\"";  // the other roles are the usual ones of their types
    is_tag_open_ = true;
  } else {
    if (!name.empty()) output_ << "DEF " << name << ' ';
    output_ << type << " {\n";
  }
  open_.push_back({type});
}

void NodeOutput::End() {
  const Level level = open_.back();
  open_.pop_back();
  if (!is_xml_) output_ << (level.has_children ? "]\n}\n" : "}\n");
  // A common reader of X3D closes empty groups twice.
  else if (is_tag_open_) output_ << (level.type == "Transform" ? "><WorldInfo/></Transform>\n" : "/>\n");
  else output_ << "</" << level.type << ">\n";
  is_tag_open_ = false;
}

void NodeOutput::Use(std::string_view role, std::string_view type, std::string_view name) {
  Enter(role);
  if (is_xml_) output_ << '<' << type << " USE=\"" << XmlText(name) << "\"/>\n";
  else output_ << "USE " << name << '\n';
}

void NodeOutput::BeginField(std::string_view name, bool is_list) {
  output_ << (is_xml_ ? " " : "") << name << (is_xml_ ? "=\"" : is_list ? " [ " : " ");
}
void NodeOutput::EndField(bool is_list) { output_ << (is_xml_ ? "\"" : is_list ? "]\n" : "\n"); }

void NodeOutput::Flag(std::string_view field, bool value) {
  BeginField(field, false);
  output_ << (is_xml_ ? value ? "true" : "false" : value ? "TRUE" : "FALSE");
  EndField(false);
}

void NodeOutput::Text(std::string_view field, std::string_view text) {
  BeginField(field, false);
  if (is_xml_) output_ << XmlText(text);
  else Quote(text);
  EndField(false);
}

void NodeOutput::Texts(std::string_view field, std::initializer_list<std::string_view> texts) {
  BeginField(field, true);
  for (const std::string_view text : texts) Quote(text);
  EndField(true);
}

void NodeOutput::Quote(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  quoted += "\" ";
  output_ << (is_xml_ ? XmlText(quoted) : quoted);
}

void NodeOutput::Groups(std::string_view field, const std::vector<uint32_t>& indexes, uint32_t group,
                        uint32_t divisor) {
  BeginField(field, true);
  for (size_t i = 0; i < indexes.size(); ++i) {
    output_ << indexes[i] / divisor << ' ';
    if ((i + 1) % group == 0) output_ << "-1 ";
  }
  EndField(true);
}

}  // namespace kvn::kernel
