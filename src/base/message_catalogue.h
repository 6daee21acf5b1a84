// Wordings of the library's reports that a translated catalogue can change.
//
// PLOVMSGS names the catalogue's folder and PLOVLNG its language; the messages of family GENERAL stand in the file
// "<folder>/GENERAL.<language>", one a line: number, colon, text with C escapes.
#pragma once

#include <string>

namespace kvn {

// The text of a message such as "GENERAL:17", with %d and %s filled in. A catalogue's text counts only when it has the
// placeholders of the default, in their order: it comes from outside and is never a format of its own.
std::string CatalogueText(const char* id, const char* default_text, int number, const char* text = "");

}  // namespace kvn
