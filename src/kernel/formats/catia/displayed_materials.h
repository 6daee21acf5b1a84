// What features are made of, as the scene of a part tells it.
#pragma once

#include "kernel/formats/catia/displayed.h"
#include "kernel/formats/catia/features.h"

namespace kvn::kernel::catia {

// These go before all colours of a body and its faces.
void ShowMaterials(const std::vector<DisplayedNode>& scene, const Features& features,
                   std::vector<DisplayedBody>& bodies);

}  // namespace kvn::kernel::catia
