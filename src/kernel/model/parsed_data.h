// Bodies of which there is nothing but what their CAD system stored for itself: no geometry was made of it.
#pragma once

#include <cstdint>

namespace kvn::kernel {

constexpr uint32_t kTransmitData = 1;  // the code of what Parasolid transmits

class ModelFile;
class RepresentationItem;

bool IsOnlyParsedData(const RepresentationItem& item);
bool IsOnlyParsedData(const ModelFile& model);  // any of its bodies

}  // namespace kvn::kernel
