// Property sets of compound files: values with a number or a name, such as the author and what users add themselves.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/object/entity.h"

namespace kvn::kernel {

struct FileProperty {
  uint32_t number = 0;  // tells the meaning in sets that every program knows
  std::string name;     // of what users add; empty for others
  decltype(AttributeValue::value) value;
};

// All properties of a stream whose values are texts, numbers and times. Of a damaged stream those that can be read.
std::vector<FileProperty> ReadProperties(std::string_view stream);

// As hosts see it. Without a name, or with an empty text, it says nothing.
void AddAttribute(FileProperty property, Entity& entity);

}  // namespace kvn::kernel
