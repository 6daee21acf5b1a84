// A text, a list of places to look in, and a button that highlights the parts of a scene where the text is found there.
//
//   <Search component-unique-id="Find" annot3d-unique-id="..." left="50" right="300" top="700" bottom="684"
//   font-size="9">
//     <widget id="text" width="120" height="16"/> <widget id="criteria" .../> <widget id="validate" .../>
//     <presets highlight-mode="part-only"/>
//     <targets><target name="Part name" part-name-regex="*"/> <target name="Material"
//     attr-name-regex="Material"/></targets>
//   </Search>
#pragma once

#include <set>
#include <string>

#include "pdf/document.h"

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

// Gives its name.
std::string PlaceSearch(const Page& page, const pugi::xml_node& search);

// The attributes of nodes that a search looks into; the scripts of the document need these.
struct SearchedAttributes {
  std::set<std::string> names;
  bool all = false;
};
SearchedAttributes AttributesFor(const pugi::xml_node& search);

}  // namespace kvn::pdf
