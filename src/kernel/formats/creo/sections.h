// Parts and assemblies are made of named sections. A table behind the text at the start of the file lists them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"

namespace kvn::kernel::creo {

// Blanks stand between words, and lines are filled up with "#" and backslashes.
std::vector<std::string_view> WordsOf(std::string_view line);

// "PART", "ASSEMBLY", "NEUTRAL", "DRAWING": what a file is, in its first line.
std::string_view KindOf(std::string_view file);

class Sections {
 public:
  // Throws Unreadable where there is no table. What is packed counts against the allowance.
  Sections(std::string_view file, Allowance& allowance);

  // The first whose name begins like this: many end in their version. Empty where there is none; throws Unreadable for
  // one that is damaged or packed in an unknown way.
  std::string Content(std::string_view name) const;

 private:
  struct Entry {
    std::string_view name, content;
    size_t unpacked_size;
  };

  std::vector<Entry> entries_;
  Allowance& allowance_;
};

}  // namespace kvn::kernel::creo
