// What source systems recorded about an occurrence: no field of the format, so it travels as user data.
#pragma once

#include "kernel/formats/prc/fields.h"
#include "kernel/model/product_information.h"

namespace kvn::kernel::prc {

template <class S>
void InformationFields(S& s, ProductInformation& information);

}  // namespace kvn::kernel::prc
