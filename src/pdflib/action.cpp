#include "pdflib/action.h"

#include "pdflib/name_tree.h"

namespace kvn::pdflib {

Object ScriptAction(const Document& document, std::string_view script) {
  return document.Add(
      Dictionary({{"Type", Name("Action")}, {"S", Name("JavaScript")}, {"JS", document.AddTextStream(script)}}));
}

Object UriAction(std::string_view uri) { return Dictionary({{"S", Name("URI")}, {"URI", Text(uri)}}); }

std::string ScriptOf(const Object& action) {
  return action["S"].IsName("JavaScript") ? action["JS"].Text() : std::string();
}

void SetDocumentScript(const Document& document, std::string_view name, std::string_view script) {
  NameTree(document, "JavaScript")[TextStringBytes(name)] = ScriptAction(document, script);
}

std::string DocumentScript(const Document& document, std::string_view name) {
  const auto& scripts = NameTree(document, "JavaScript");
  const auto script = scripts.find(TextStringBytes(name));
  return script == scripts.end() ? std::string() : ScriptOf(script->second);
}

}  // namespace kvn::pdflib
