// Where a document keeps its scripts, and what of them this library writes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pdf/document.h"

namespace kvn::pdf {

// --- the script that runs with a 3D scene, kept in its stream

std::string SceneScriptOf(const pdflib::Object& annotation);
void SetSceneScript(const Document& document, const pdflib::Object& annotation, const std::string& script);
void SetSceneSection(const Document& document, const pdflib::Object& annotation, std::string_view name,
                     std::string_view content);
// Renews the script by which the scene knows its annotation, and the document the scene.
void UpdateUidScript(const Document& document, const pdflib::Object& annotation);

// What a scene needs to tell the document of selections and changes of the view.
std::string StandardEventsScript();

// --- the scripts of a field, by the key of their event: "K", "U" ...

// Puts a section into the script of a field's event; without content the section goes.
void SetFieldSection(const Document& document, pdflib::Object widget, std::string_view key, std::string_view name,
                     std::string_view content);
// Removes the section from the scripts of all events.
void RemoveFieldSections(const Document& document, const pdflib::Object& widget, std::string_view name);

// Office programs make buttons that empty the form when they are pressed, unless they have something else to do.
void DropReset(const pdflib::Object& widget);
// A click runs actions one after the other: links, scripts with a name, and one of the host's without.
void SetClickScript(const Document& document, pdflib::Object widget, const std::string& script);
void SetClickLink(pdflib::Object widget, const std::string& url);
void SetClickSection(const Document& document, pdflib::Object widget, std::string_view name, std::string_view content);
// Of one script, which takes the place of those that have any of these. Without script they go.
void SetClickSections(const Document& document, pdflib::Object widget, const std::vector<std::string>& names,
                      std::string_view script);

// --- the script "InitDoc" that runs when the document is opened

void SetInitSection(const Document& document, std::string_view name, std::string_view content);
// The function by which actions find the scene of a 3D annotation.
void AddSceneLookup(const Document& document);
// Functions that tables, lists and scenes share.
void AddDocumentHelper(const Document& document);

}  // namespace kvn::pdf
