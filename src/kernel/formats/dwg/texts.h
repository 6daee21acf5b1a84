// Texts of one line, texts of inserts, and paragraphs.
#pragma once

#include "kernel/formats/dwg/entities.h"

namespace kvn::kernel::dwg {

void WriteText(Entry& entry, std::string_view type, Release release, const Names& names, Output& output);

}  // namespace kvn::kernel::dwg
