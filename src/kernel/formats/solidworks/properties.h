// What designers write down of a file and of each of its configurations: part numbers, descriptions, suppliers.
#pragma once

#include <string>

#include "kernel/formats/solidworks/streams.h"
#include "kernel/object/entity.h"

namespace kvn::kernel::solidworks {

// Those of one stream, which older files call otherwise. What the entity has already stays: configurations go before
// their file.
void AddProperties(Streams& streams, const std::string& name, const std::string& old_name, Entity& entity);

}  // namespace kvn::kernel::solidworks
