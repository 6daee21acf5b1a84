// The rows of BOMTable elements, brought up to date: from a model, or from a data file of the host.
//
//   <ZB7NBoms><BOMTable>
//     <coldefs><col attributename="Number" is-key="true"/><col attributename="Price"/>
//       <col attributename="Notes" is-visible="false"/></coldefs>
//     <tr is-header="true"><td>Number</td><td>Price</td><td>Notes</td></tr>
//     <tr><td>B-12</td><td>3.20</td><td>in stock</td></tr>
//   </BOMTable></ZB7NBoms>
#pragma once

#include <pugixml.hpp>
#include <string>
#include <vector>

#include "kernel/walk/bill_of_materials.h"
#include "pdf/layout/attribute_table.h"

namespace kvn::pdf {

// One row for each of the bill. The header stays; without one, the columns' attributes are it.
void WriteRows(const std::vector<kernel::BomRow>& bill, const AttributeTable& nodes, pugi::xml_node table);

// Rows know the nodes whose attribute has the text of their key cell. False when a row had fewer cells than there are
// columns: the others are empty then. Throws a Refused, and changes nothing, for what is no such file.
bool ReadRows(const std::string& file, const AttributeTable& nodes, pugi::xml_node table);

}  // namespace kvn::pdf
