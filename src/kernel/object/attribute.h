// Titled lists of values that any entity can carry.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "kernel/object/object.h"

namespace kvn::kernel {

// A title is a text or the code of a well-known title.
using Title = std::variant<std::string, uint32_t>;

struct RealValue {
  double value = 0;
  uint16_t unit = 0xffff;  // index of the global unit table
};
struct TimeValue {
  uint32_t seconds = 0;
};

struct AttributeValue {
  Title title;
  std::variant<int32_t, RealValue, TimeValue, std::string> value;
};

class Attribute final : public Of<Object, Kind::Attribute> {
 public:
  Attribute() = default;
  explicit Attribute(Title title) : title(std::move(title)) {}

  Title title;
  std::vector<AttributeValue> values;
};

}  // namespace kvn::kernel
