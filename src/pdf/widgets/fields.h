// Form fields of a page by their names, and fields that are just a part of something.
#pragma once

#include "pdf/document.h"
#include "pdflib/form.h"

namespace kvn::pdf {

// By the full name; null when the page hasn't got it.
pdflib::Object FindField(const Page& page, std::string_view name);
// By the full name; refused when the page hasn't got it.
pdflib::Object NeedField(const Page& page, const char* name);

// Of fields that are added here: true.
inline constexpr const char* kPartOfWidget = "zb7n-part";

pdflib::Object AddField(const Page& page, const Layer* layer, const pdflib::Field& field);
// Unseen, but scripts can tell by it that a widget of this name is there.
pdflib::Object AddMarker(const Page& page, const Layer* layer, const std::string& name,
                         const pdflib::Rectangle& rectangle);

// A drop-down list whose items export their places in it. It says at once what was chosen.
pdflib::Object AddList(const Page& page, pdflib::Field field, const std::vector<std::string>& items);

// Choosing in a list is no change of the document: it keeps its mark. The scripts for that stand in sections of the name.
void KeepMark(const Document& document, const pdflib::Object& list, std::string_view section);

// What all of them cover together.
pdflib::Rectangle Around(const Document& document, const std::vector<pdflib::Object>& fields);

}  // namespace kvn::pdf
