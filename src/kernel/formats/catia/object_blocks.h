// Objects of a kind older than CATIA's features, as faces that these begin on and annotations. Instead of properties they
// have blocks, which become properties here.
#pragma once

#include "kernel/formats/catia/object_input.h"
#include "kernel/formats/catia/objects.h"

namespace kvn::kernel::catia {

// The properties to which its lists belong, which come with its relations. All throws Unreadable.
using BlockLists = std::vector<size_t>;
BlockLists ReadBlocks(ObjectInput& in, Object& object);
void ReadRelationsOfBlocks(ObjectInput& in, const BlockLists& lists, Object& object);

}  // namespace kvn::kernel::catia
