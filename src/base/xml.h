// XML text.
#pragma once

#include <string>
#include <string_view>

namespace kvn {

// With "&", "<", ">" and quotes written as XML wants them, and without what may not stand in XML.
std::string XmlText(std::string_view text);

}  // namespace kvn
