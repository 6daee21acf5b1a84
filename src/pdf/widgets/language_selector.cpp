/*
 * Places a drop-down list of languages on a page and gives the document the scripts that make it
 * work. The list, its background and its mark go on the page first, then a document script gets
 * the languages, the translations and the names of the fields to translate. Choosing a language
 * runs the list's own script, which calls ZB7N_updateLabels, and the document script calls it once
 * for the first language.
 */
#include "pdf/widgets/language_selector.h"

#include <pugixml.hpp>
#include <set>
#include <vector>

#include "pdf/call.h"
#include "pdf/scripts/places.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/script_store.h"
#include "pdf/widgets/fields.h"
#include "pdf/widgets/placed_widget.h"
#include "pdf/widgets/xml_look.h"

namespace kvn::pdf {
namespace {

// Names of the text fields and buttons on all pages. It is a set because widgets of one field
// share a name, which the script needs just once.
std::set<std::string> LabelsOf(const pdflib::Document& document) {
  std::set<std::string> names;
  for (int i = 0; i < document.page_count(); ++i)
    for (const pdflib::Object& annotation : document.page(i).Annotations()) {
      if (!annotation["Subtype"].IsName("Widget")) continue;
      const std::optional<pdflib::FieldKind> kind = pdflib::KindOf(annotation);
      if (kind == pdflib::FieldKind::Text || kind == pdflib::FieldKind::Button)
        names.insert(pdflib::FieldName(annotation));
    }
  return names;
}

// Builds a map from language code to field name to text. A null node has no children, so without
// translations the script still defines an empty map.
std::string TranslationsScript(const pugi::xml_node& translations) {
  std::string script = "this.ZB7NTransMap = {};\n";
  for (const pugi::xml_node& language : translations.child("labels").children("translations")) {
    const std::string_view code = language.attribute("language_code").value();
    if (code.empty()) continue;
    const std::string texts = "this.ZB7NTransMap[" + Quoted(code) + "]";
    script += texts + " = {};\n";
    // A label without a name or a value is left out, while one with an empty value is kept and
    // translates to nothing.
    for (const pugi::xml_node& label : language.children("label"))
      if (label.attribute("name") && label.attribute("value"))
        script += texts + "[" + Quoted(label.attribute("name").value()) +
                  "] = " + Quoted(label.attribute("value").value()) + ";\n";
  }
  return script;
}

}  // namespace

std::string PlaceLanguageSelector(const Page& page, const pugi::xml_node& xml, const pugi::xml_node& translations) {
  Require(static_cast<bool>(xml), KVNPDF_PDFLIB_ERROR);
  const Document& document = *page.document;
  page.document->changes_itself = true;
  const std::string name = xml.attribute("component-unique-id").value();
  std::vector<std::string> languages;
  for (const pugi::xml_node& language : xml.child("SelectableLanguages").children("lang"))
    if (language.attribute("isDisplayed").as_bool() && language.attribute("name"))
      languages.push_back(language.attribute("name").value());

  const pdflib::Rectangle area = AreaFromXml(xml);
  pdflib::Field look = LookFromXml(document, xml);
  // The background goes on the page before the list, with the whole area, and while look still has
  // its general settings. It needs a fill colour from LookFromXml.
  FillArea(page, name, area, *look.fill);
  look.name = name + "_LangCbo";
  look.tooltip = "Change document language";
  // The list takes just the left part of the area, as wide as the description says for "language",
  // at full height.
  look.rectangle = {area.left, area.bottom, area.left + PartWidthFromXml(xml, "language"), area.top};
  const pdflib::Object list = AddList(page, look, languages);
  // A keystroke script runs while a choice is still being made, so it waits for willCommit. It
  // also stays idle while zb7nActionEditingMode is set.
  SetFieldSection(
      document, list, "K", name,
      "if (event.willCommit && (typeof zb7nActionEditingMode == \"undefined\" || !zb7nActionEditingMode)) {\n"
      "  ZB7NCurrentDocumentLanguage = event.value;\n  ZB7N_updateLabels(event.value);\n}\n");

  KeepMark(document, list, name);

  // The field names are collected now, so text fields and buttons added later aren't in this
  // script. If no language is displayed, langMap is empty and the current language becomes
  // "Default Language".
  SetWidgetScript(document, {place::kDocumentHelper, {}}, name + " fns",
                  IfOnPage(look.name, "this.langMap = [" + Joined(languages, Quoted) + "];\n" +
                                          "this.ZB7NCurrentDocumentLanguage = langMap[0] || \"Default Language\";\n" +
                                          TranslationsScript(translations) + "this.fieldsToTranslate = [" +
                                          Joined(LabelsOf(document.file), Quoted) +
                                          "];\nZB7N_updateLabels(ZB7NCurrentDocumentLanguage);\n"));
  return name;
}

}  // namespace kvn::pdf
