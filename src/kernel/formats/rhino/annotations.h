// Texts, leaders and dimensions as markups, drawn as their style wants them.
#pragma once

#include "kernel/formats/rhino/file.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel::rhino {

bool IsAnnotation(Id kind);

// Null for one that says nothing. Colours are indexes into the global table.
Ref<Markup> ToMarkup(Record& record, const File& file, uint32_t color);

}  // namespace kvn::kernel::rhino
