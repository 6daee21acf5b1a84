// The scripts by which a scene knows attributes and translations that came with the document.
#pragma once

#include <set>
#include <string>

#include "pdf/document.h"
#include "pdf/layout/attribute_table.h"
#include "pdf/widgets/search.h"

namespace kvn::pdf {

// Scripts read what the model itself says from the scene; here is the rest of what they ask for. Nodes whose attribute
// "IsSelectable" is "false" can't be selected any more.
void WriteSceneAttributes(const Document& document, const pdflib::Object& annotation, const AttributeTable& nodes,
                          const SearchedAttributes& wanted);
// An element annot3D of the layout; without one the scene keeps what it has.
void WriteSceneTranslations(const Document& document, const pdflib::Object& annotation, const pugi::xml_node& annot3d);

}  // namespace kvn::pdf
