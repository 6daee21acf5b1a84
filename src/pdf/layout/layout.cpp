#include "pdf/layout/layout.h"

#include <sstream>

#include "pdf/call.h"

namespace kvn::pdf {
namespace {

constexpr const char* kDictionary = "PDFLayout";
constexpr int kOldestFormat = 100, kFormat = 700, kNewestFormat = 799;

pdflib::Object Stored(const pdflib::Document& document) { return document.catalog()[kDictionary][Layout::kRoot]; }

void SetAttribute(pugi::xml_node element, const char* name, const auto& value) {
  pugi::xml_attribute attribute = element.attribute(name);
  if (!attribute) attribute = element.append_attribute(name);
  attribute.set_value(value);
}

}  // namespace

std::string IdOf(const pugi::xml_node& entry) { return entry.attribute(kComponentId).value(); }

std::string TextOf(const pugi::xml_node& element) {
  std::ostringstream text;
  element.print(text, "\t");
  return text.str();
}

bool Layout::IsIn(const pdflib::Document& document) { return static_cast<bool>(Stored(document)); }

pugi::xml_document Layout::Read(const pdflib::Document& document) {
  pugi::xml_document tree;
  if (!tree.load_string(Stored(document).Text().c_str())) tree.reset();
  return tree;
}

Layout Layout::Open(const pdflib::Document& document, std::string application) {
  Layout layout(document, std::move(application));
  if (IsIn(document)) {
    layout.tree_ = Read(document);
  } else {
    pugi::xml_node root = layout.tree_.append_child(kRoot);
    layout.Sign(root);
    SetAttribute(root, "CurrentVersionFormat", kFormat);
  }
  const int format = layout.root().attribute("CurrentVersionFormat").as_int(-1);
  Require(format >= kOldestFormat && format <= kNewestFormat, KVNPDF_XML_VERSION_INCOMPATIBLE);
  return layout;
}

pugi::xml_node Layout::Find(const char* section, std::string_view id) const {
  return Section(section).find_child([&](const pugi::xml_node& entry) { return IdOf(entry) == id; });
}

void Layout::Sign(pugi::xml_node element) const {
  SetAttribute(element, "LastApplicationVersion", application_.c_str());
}

pugi::xml_node Layout::MakeSection(const char* name) {
  pugi::xml_node section = Section(name);
  if (!section) section = root().append_child(name);
  Sign(section);
  Sign(root());
  return section;
}

pugi::xml_node Layout::Put(const char* section, const pugi::xml_node& entry) {
  pugi::xml_node parent = MakeSection(section);
  const pugi::xml_node old = Find(section, IdOf(entry));
  pugi::xml_node added = parent.append_copy(entry);  // the entry may be the old one itself
  Sign(added);
  parent.remove_child(old);
  return added;
}

bool Layout::Remove(const char* section, std::string_view id) {
  pugi::xml_node parent = Section(section);
  if (!parent.remove_child(Find(section, id))) return false;
  if (!parent.first_child()) RemoveSection(section);
  return true;
}

void Layout::Save() const {
  document_.DictionaryIn(document_.catalog(), kDictionary).Set(kRoot, document_.AddTextStream(TextOf(root())));
}

}  // namespace kvn::pdf
