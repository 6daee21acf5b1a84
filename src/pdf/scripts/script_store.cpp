#include "pdf/scripts/script_store.h"

#include "pdf/annotation_item.h"
#include "pdf/scripts/places.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/texts.h"
#include "pdflib/action.h"
#include "pdflib/annotation3d.h"

namespace kvn::pdf {
namespace {

constexpr const char* kSceneScript = "OnInstantiate";

// Several annotations may show one scene: it asks by the name which of them is meant. What it doesn't know, and no
// name, is the annotation that the script was written for.
std::string UidScript(const pdflib::Object& annotation) {
  const std::string own = Quoted(UidOf(annotation));
  const pdflib::Object owners = pdflib::StreamOf3D(annotation)["3DOwners"];
  const auto tests = [&](std::string_view name) {
    std::string lines;
    for (size_t i = 0; i < owners.size(); ++i)
      lines += "  if (" + std::string(name) + " == " + Quoted(owners[i]["Name"].Text()) + ") return " +
               Quoted(owners[i]["UID"].Text()) + ";\n";
    return lines + "  return " + own + ";\n}\n";
  };
  return "function _zb7n_getAnnot3DUUID(kvnowner) {\n  if (kvnowner == undefined) return " + own + ";\n" +
         tests("(kvnowner.name != undefined ? kvnowner.name : kvnowner)") +
         "\nfunction _zb7n_getAnnot3DUUID_fromname(kvn_name) {\n" + tests("kvn_name").append(kScript_instance_lookup);
}

}  // namespace

std::string SceneScriptOf(const pdflib::Object& annotation) {
  return pdflib::StreamOf3D(annotation)[kSceneScript].Text();
}

void SetSceneScript(const Document& document, const pdflib::Object& annotation, const std::string& script) {
  pdflib::Object stream = pdflib::StreamOf3D(annotation);
  if (stream) stream.Set(kSceneScript, script.empty() ? pdflib::Object() : document.file.AddTextStream(script));
}

void SetSceneSection(const Document& document, const pdflib::Object& annotation, std::string_view name,
                     std::string_view content) {
  std::string script = SceneScriptOf(annotation);
  SetSection(script, name, content);
  SetSceneScript(document, annotation, script);
}

void UpdateUidScript(const Document& document, const pdflib::Object& annotation) {
  if (pdflib::StreamOf3D(annotation)) SetSceneSection(document, annotation, place::kUid, UidScript(annotation));
}

// The document's part of it may be missing in documents of others: the scene brings it along.
std::string StandardEventsScript() {
  const std::string helper = std::string(kScript_document_handler).append(kScript_document_scene);
  return std::string(kScript_utf8to16) +
         "if (host.app.viewerType != \"Reader\" && typeof host.zb7nEmitDocumentCallback == \"undefined\") {\n"
         "  var wasdirty = host.dirty;\n  host.addScript(\"ZB7N_DocHelper\", " +
         Quoted(helper) + ");\n  host.dirty = wasdirty;\n}\n" + std::string(kScript_standard_events);
}

void SetFieldSection(const Document& document, pdflib::Object widget, std::string_view key, std::string_view name,
                     std::string_view content) {
  pdflib::Object actions = widget["AA"];
  if (!actions.IsDictionary()) widget.Set("AA", actions = pdflib::Dictionary());
  std::string script = pdflib::ScriptOf(actions[key]);
  SetSection(script, name, content);
  actions.Set(key, pdflib::ScriptAction(document.file, script));
}

// Viewers run "U" only for fields without "A": a link and a script both stand there.
void SetClickScript(const Document& document, pdflib::Object widget, const std::string& script) {
  pdflib::Object link = widget["A"];
  for (int i = 0; i < 100 && link && !link["S"].IsName("URI"); ++i) link = link["Next"];
  const pdflib::Object action = pdflib::ScriptAction(document.file, script);
  if (link && link["S"].IsName("URI")) {
    pdflib::Object(action).Set("Next", link);
    widget.Set("A", action);
    return;
  }
  if (!widget["AA"].IsDictionary()) widget.Set("AA", pdflib::Dictionary());
  widget["AA"].Set("U", action);
}

void SetClickLink(pdflib::Object widget, const std::string& url) {
  pdflib::Object script = widget["A"]["S"].IsName("JavaScript") ? widget["A"] : widget["AA"]["U"];
  const pdflib::Object link = pdflib::UriAction(url);
  if (!script) return widget.Set("A", link);
  if (widget["AA"].IsDictionary()) widget["AA"].Remove("U");
  widget.Set("A", script);
  for (int i = 0; i < 100 && script["Next"]["S"].IsName("JavaScript"); ++i) script = script["Next"];
  script.Set("Next", link);
}

void SetClickSection(const Document& document, pdflib::Object widget, std::string_view name, std::string_view content) {
  pdflib::Object action = widget["A"];
  if (!action["S"].IsName("JavaScript")) {
    const pdflib::Object other = action;
    action = pdflib::ScriptAction(document.file, "");
    action.Set("Next", other);
    widget.Set("A", action);
  }
  std::string script = pdflib::ScriptOf(action);
  SetSection(script, name, content);
  action.Set("JS", document.file.AddTextStream(script));
}

void SetInitSection(const Document& document, std::string_view name, std::string_view content) {
  std::string script = pdflib::DocumentScript(document.file, place::kInit);
  SetSection(script, name, content);
  pdflib::SetDocumentScript(document.file, place::kInit, script);
}

void AddSceneLookup(const Document& document) { SetInitSection(document, place::kSceneLookup, kScript_scene_lookup); }

void AddDocumentHelper(const Document& document) {
  pdflib::SetDocumentScript(document.file, place::kDocumentHelper,
                            std::string(kScript_document_handler).append(kScript_document_scene));
}

}  // namespace kvn::pdf
