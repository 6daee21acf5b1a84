// Tables written in HTML, with their looks in CSS.
#pragma once

#include <string_view>
#include <vector>

#include "pdf/table.h"

namespace kvn::pdf {

// The rows of all tables in the text; none when there is no cell. Sizes are open where the text says nothing.
std::vector<Ref<TableRow>> ReadHtmlTable(std::string_view html, std::string_view css);

}  // namespace kvn::pdf
