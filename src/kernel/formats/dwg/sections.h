// The parts of a drawing file, unpacked.
#pragma once

#include "base/allowance.h"
#include "kernel/formats/dwg/bits.h"

namespace kvn::kernel::dwg {

struct Sections {
  Sections(std::string_view content, Allowance& allowance);  // throws Unreadable

  Release release = R2000;
  int maintenance = 0;  // of the release
  int code_page = 0;    // by the number that the format gives it
  std::string_view variables, classes, objects, places, stored;

 private:
  std::string held_[5];  // what wasn't in the file as it is
};

}  // namespace kvn::kernel::dwg
