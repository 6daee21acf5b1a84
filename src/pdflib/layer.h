// Layers: named switches that show and hide content. A layer is the dictionary of its optional-content group.
#pragma once

#include <string_view>
#include <vector>

#include "pdflib/document.h"
#include "pdflib/object.h"

namespace kvn::pdflib {

Object AddLayer(const Document& document, std::string_view name, bool visible = true);
std::vector<Object> Layers(const Document& document);           // in the order they were made; names are in "Name"
bool IsVisible(const Document& document, const Object& layer);  // when the document is opened
// Turning one on turns the others off.
void AddExclusiveLayers(const Document& document, const std::vector<Object>& layers);
std::vector<std::vector<Object>> ExclusiveLayers(const Document& document);

// Takes over the layers that a page of another document uses, once the page has been copied.
void CopyLayers(const Document& target, const Document& source, const Object& page);

}  // namespace kvn::pdflib
