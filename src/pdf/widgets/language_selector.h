// A list of languages: the one that is chosen is that of all labels, buttons and texts with a translation.
#pragma once

#include <string>

#include "pdf/document.h"

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

// From a LanguageSelector of a layout description and the translations there, which may be null. Gives its name.
std::string PlaceLanguageSelector(const Page& page, const pugi::xml_node& selector, const pugi::xml_node& translations);

}  // namespace kvn::pdf
