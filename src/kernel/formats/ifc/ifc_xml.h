// Building information as an XML text: objects, each once, and relationships that refer to them by number.
#pragma once

#include <string>

namespace kvn::kernel {

class BimData;

std::string IfcXmlOf(const BimData& data);

}  // namespace kvn::kernel
