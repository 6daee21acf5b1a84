// What the attributes of an ACIS file say of a body or one of its faces.
#pragma once

#include "kernel/formats/acis/records.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/object/attribute.h"

namespace kvn::kernel::acis {

struct Notes {
  std::string name;
  Look look;
  std::vector<Ref<Attribute>> attributes;
};
Notes NotesOf(const File& file, int record);

}  // namespace kvn::kernel::acis
