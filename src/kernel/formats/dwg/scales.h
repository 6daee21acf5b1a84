// What tells which scales notes are made for, and which ones the drawing shows.
#pragma once

#include "kernel/formats/dwg/entry.h"
#include "kernel/formats/dwg/output.h"

namespace kvn::kernel::dwg {

void WriteScales(const Directory& directory, Output& output);

}  // namespace kvn::kernel::dwg
