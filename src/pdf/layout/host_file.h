// XML files by which hosts bring texts and attributes into documents.
#pragma once

#include <pugixml.hpp>
#include <string>

#include "frame/entry.h"

namespace kvn::pdf {

// Throw a Refused: for a file that isn't there or no XML, and for one without the element.
pugi::xml_document ReadHostFile(const std::string& path);
pugi::xml_node Needed(const pugi::xml_node& parent, const char* element);

}  // namespace kvn::pdf
