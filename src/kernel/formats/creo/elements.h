// What the summary of a file says of single elements: how they are called, and which of them designers hide.
#pragma once

#include <map>
#include <set>
#include <string>

#include "kernel/formats/creo/data.h"

namespace kvn::kernel::creo {

enum class ElementType { None = 0, Feature = 3, Quilt = 57, Body = 98 };

struct Element {
  ElementType type = ElementType::None;
  int number = 0;

  auto operator<=>(const Element&) const = default;
};

struct Elements {
  std::map<Element, std::string> names;
  std::set<Element> hidden;
};
Elements ReadElements(const Field& summary);

}  // namespace kvn::kernel::creo
