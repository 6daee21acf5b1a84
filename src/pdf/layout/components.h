// The widgets that layout descriptions know: how they come onto their pages and follow a model.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "pdf/document.h"
#include "pdf/layout/attribute_table.h"
#include "pdf/layout/layout.h"
#include "pdf/layout/text_fields.h"
#include "pdf/widgets/scene_carousel.h"

namespace kvn::pdf {

// Makes the widget that this element of a text describes, and keeps the description to make it again. Gives its name.
std::string DefineWidget(const Page& page, const char* element, const std::string& xml);
// It won't be made again.
void ForgetWidget(const Document& document, const char* element, const std::string& name);

// --- from a new model

struct ModelChange {
  kernel::ModelFile& model;
  const kernel::NodeNames* names;
  const AttributeTable& nodes;
  std::function<std::vector<ViewRecord>()> views;  // asked for when something shows them
};
// The entries of all that shows this 3D annotation.
void Refresh(const ModelChange& change, const std::string& annotation_uid, const Layout& layout);

// --- into the document

// What a 3D annotation shows.
struct SceneData {
  std::string annotation_uid;
  AttributeTable nodes;
  ModelTexts texts;
};

// Throws a Refused, and changes nothing, when a widget can't be made from its entry.
void CheckWidgets(const Layout& layout);
// Makes all widgets anew, and the scripts that depend on the scenes.
void MakeWidgets(Document& document, const Layout& layout, const std::vector<SceneData>& scenes,
                 const FieldValues& values);

// That was made from this entry.
void RemoveWidget(Document& document, const pugi::xml_node& entry);

}  // namespace kvn::pdf
