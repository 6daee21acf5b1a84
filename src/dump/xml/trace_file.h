// What the two traces of a model share: an XML file beside the model, for a person who looks into a problem.
#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <vector>

#include "base/xml.h"

namespace kvn::xml {

// Comments come first, then "PRC" with what the function writes into it. Standard output tells where the trace is, or
// that there is none: that is no concern of whoever makes it on the way.
void WriteTraceFile(const std::string& path, const std::vector<std::string>& comments,
                    const std::function<void(XmlWriter&)>& write);

// The computer that the trace comes from.
std::string ComputerComment();
std::string VersionComment(int32_t major, int32_t minor);

// An element with nothing but numbers, each with a blank behind it.
void WriteNumbers(const char* element, std::initializer_list<double> numbers, XmlWriter& xml);

}  // namespace kvn::xml
