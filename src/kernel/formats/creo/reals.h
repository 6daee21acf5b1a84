// Real numbers of tagged data. Frequent ones, and frequent beginnings, take a byte; the table in docs/formats/creo.md
// has the rules.
#pragma once

#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::creo {

// As one number, the highest byte first.
uint64_t TakeBytes(Bytes& rest, int count);

// Throws Unreadable where a byte means something unknown.
double TakeReal(Bytes& rest);
// Of four bytes. It may be no number: that costs only what is drawn with it.
double TakeShortReal(Bytes& rest);

}  // namespace kvn::kernel::creo
