// Slide tables from layout descriptions:
//
//   <BOMTable component-unique-id="Parts" annot3d-unique-id="..." left="50" top="700" right="400" bottom="580"
//       nb-rows="40" nb-visible-rows="6" scrollbar="12" border="1">
//     <coldefs><column width="0.25" typename="#Computed #"/> ...</coldefs>
//     <styles><style id="styledef" font-family="Helvetica" font-size="9" color="#000000"
//     background="#FFFFFF"/></styles> <presets highlight-mode="part-only" highlight-color="#FF8000"/> <tr
//     is-header="true"><td>No.</td> ...</tr> <tr><td>1</td> ... <components-uuids
//     component-uuids-nb="1"><component-uuid id="bolt.3"/></components-uuids></tr>
//   </BOMTable>
#pragma once

#include <string>

#include "pdf/document.h"

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

// Gives the table's name. Throws a Refused for what is no such table.
std::string PlaceSlideTable(const Page& page, const pugi::xml_node& bom_table);

}  // namespace kvn::pdf
