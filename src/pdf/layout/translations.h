// Translations of attributes and labels: from files of hosts into the layout, and from there into scripts.
//
//   <LANGUAGES><LANGUAGE>
//     <COMPONENTS><COMPONENT key="part-name" attribute_value="Bolt">
//       <ATTRIBUTE name="Material"><TRANSLATION>Stahl</TRANSLATION></ATTRIBUTE></COMPONENT></COMPONENTS>
//     <LABELS><LABEL name="Close"><TRANSLATION>Schließen</TRANSLATION></LABEL></LABELS>
//   </LANGUAGE></LANGUAGES>
#pragma once

#include <cstddef>
#include <set>
#include <string>

#include "pdf/layout/attribute_table.h"
#include "pdf/layout/layout.h"

namespace kvn::pdf {

struct TranslatedNodes {
  size_t node_count = 0, attribute_count = 0;
  std::set<std::string> attributes;
};

// Both throw a Refused, and change nothing, for what is no such file. Translations of the same language that the layout
// has already are brought up to date.
TranslatedNodes AddTranslations(const std::string& file, const std::string& language, const AttributeTable& nodes,
                                const std::string& annotation_uid, Layout& layout);
size_t AddLabelTranslations(const std::string& file, const std::string& language, Layout& layout);  // how many

}  // namespace kvn::pdf
