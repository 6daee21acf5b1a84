#include "pdf/widgets/placed_widget.h"

#include <algorithm>

#include "pdf/scripts/places.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/script_store.h"
#include "pdf/scripts/texts.h"
#include "pdflib/action.h"
#include "pdflib/content.h"
#include "pdflib/form.h"
#include "pdflib/name_tree.h"

namespace kvn::pdf {
namespace {

bool IsNumbers(std::string_view text) { return !text.empty() && text.find_first_not_of("0123456789-") == text.npos; }

// Another widget's name may begin with this one.
bool IsPartOf(std::string_view widget, std::string_view name, const Endings& endings) {
  if (!name.starts_with(widget)) return false;
  name.remove_prefix(widget.size());
  return std::ranges::any_of(endings, [&](std::string_view ending) {
    if (!ending.ends_with('#')) return name == ending;
    ending.remove_suffix(1);
    return name.starts_with(ending) && IsNumbers(name.substr(ending.size()));
  });
}

}  // namespace

bool IsFieldOf(std::string_view widget, const pdflib::Object& annotation, const Endings& endings) {
  return annotation["Subtype"].IsName("Widget") && IsPartOf(widget, pdflib::FullName(annotation), endings);
}

std::string IfOnPage(const std::string& field, const std::string& script) {
  return "if (this.getField(" + Quoted(field) + ")) {\n" + script + "}\n";
}

void FillArea(const Page& page, const std::string& widget, const pdflib::Rectangle& area, const pdflib::Color& color) {
  page.page.content().Container(widget).Draw(pdflib::Path().AddRectangle(area), {.fill = color});
}

// Scripts run in the order of their names, so that this one may come before its class or even before the functions that
// all share.
void SetWidgetScript(const Document& document, const WidgetClass& needed, const std::string& name,
                     const std::string& script) {
  AddDocumentHelper(document);
  pdflib::SetDocumentScript(document.file, place::kDataModelClasses, kScript_data_model);
  const std::string place = Quoted(needed.place);
  if (!needed.script.empty())
    pdflib::SetDocumentScript(
        document.file, needed.place,
        std::string(needed.script) + "\nzb7nClasses[" + place + "] = true;\nzb7nMakeWaiting();\n");
  pdflib::SetDocumentScript(document.file, name,
                            "if (typeof zb7nWaiting == \"undefined\") var zb7nWaiting = [];\n"
                            "zb7nWaiting.push({ sClass: " +
                                place + ", make: function () {\n" + script +
                                "} });\nif (typeof zb7nMakeWaiting != \"undefined\") zb7nMakeWaiting();\n");
}

void RemoveWidget(const pdflib::Document& document, const Page* page, const std::string& name,
                  const WidgetParts& parts) {
  auto& icons = pdflib::NameTree(document, "AP");
  std::erase_if(icons, [&](const auto& icon) { return IsPartOf(name, icon.first, parts.icons); });
  for (int i = 0; i < document.page_count(); ++i) {
    const pdflib::Page each = document.page(i);
    bool was_here = page && page->page == each;
    for (const pdflib::Object& annotation : each.Annotations()) {
      if (!IsFieldOf(name, annotation, parts.fields)) continue;
      icons.erase("zb7n_iconbut_" + pdflib::FullName(annotation));
      was_here |= each.Remove(annotation);
    }
    if (was_here) each.content().RemoveContainers(name);
  }
  RemoveScripts(document, name, parts.scripts);
}

void RemoveScripts(const pdflib::Document& document, const std::string& name, const Endings& endings) {
  auto& scripts = pdflib::NameTree(document, "JavaScript");
  for (const std::string_view ending : endings) scripts.erase(pdflib::TextStringBytes(name + std::string(ending)));
}

void AddSceneSelection(const Document& document, const pdflib::Object& annotation) {
  std::string script = SceneScriptOf(annotation);
  SetSection(script, place::kStandardEvents, StandardEventsScript());
  SetSection(script, place::kSceneHelper, kScript_scene_helper);
  SetSection(script, place::kSelection, kScript_scene_selection);
  SetSceneScript(document, annotation, script);
  UpdateUidScript(document, annotation);
}

}  // namespace kvn::pdf
