// Objects as CATIA wrote them until 2008.
#pragma once

#include "kernel/formats/catia/object_input.h"
#include "kernel/formats/catia/objects.h"

namespace kvn::kernel::catia {

// In their order. Throws Unreadable. Pieces are objects without what they have to do with others.
std::vector<Object> ReadOlderObjects(std::string_view container, bool keeps_pieces);

// What an object is a use of, and what it belongs to.
void ReadOlderRelations(ObjectInput& in, Object& object);

}  // namespace kvn::kernel::catia
