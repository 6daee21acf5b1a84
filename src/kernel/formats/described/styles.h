// The colours and styles of a described assembly: numbered there by tables of its own, here by those of the process.
#pragma once

#include <cstdint>
#include <pugixml.hpp>
#include <vector>

#include "kernel/graphics/style.h"

namespace kvn::kernel {

class DescribedStyles {
 public:
  // Without tables in the text its numbers are those of the process.
  explicit DescribedStyles(pugi::xml_node global_data);

  uint16_t StyleAt(int number) const;

 private:
  void ReadColors(pugi::xml_node table);
  uint16_t ReadStyle(pugi::xml_node element, uint32_t number) const;

  const bool has_tables_;
  std::vector<uint32_t> colors_;
  std::vector<uint16_t> styles_;
};

}  // namespace kvn::kernel
