// The looks of widgets as layout descriptions write them.
#pragma once

#include <string>
#include <string_view>

#include "pdflib/shapes.h"

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

pdflib::Color ColorFromXml(std::string_view text);  // "#FF8000"; anything else is black
uint32_t AlignmentFromXml(std::string_view text);   // left, centred, right; what isn't known is centred
bool FlagFromXml(std::string_view text);            // begins like "true", "yes" or "1"
// By the attributes font-family, font-style and font-weight: "HeBo", "Arial,Bold".
std::string FontNameFromXml(const pugi::xml_node& element);
std::string FontNameFromXml(std::string_view family, std::string_view style, std::string_view weight);

}  // namespace kvn::pdf
