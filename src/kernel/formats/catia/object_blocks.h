// Objects of a kind older than CATIA's features, as faces that these begin on and annotations.
#pragma once

#include "kernel/formats/catia/object_input.h"
#include "kernel/formats/catia/objects.h"

namespace kvn::kernel::catia {

// How many lists of other objects they have. All throws Unreadable.
int PassBlocks(ObjectInput& in);
void ReadRelationsOfBlocks(ObjectInput& in, int lists, Object& object);

}  // namespace kvn::kernel::catia
