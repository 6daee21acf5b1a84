// What only the source system knows of an occurrence, in an XML text.
#pragma once

#include "dump/xml/model_dump.h"
#include "kernel/model/product_information.h"

namespace kvn::xml {

// Elements within the open one. The first is written for every system that has one, the second for CATIA V5 alone.
void WriteModellerInformation(const kernel::ProductInformation& information, const Ids& ids, XmlWriter& xml);
void WriteV5Information(const kernel::ProductInformation& information, XmlWriter& xml);

}  // namespace kvn::xml
