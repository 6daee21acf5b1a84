// JSON texts, read. What isn't there is null, and null answers every question with nothing: readers need few checks.
//
//   const JsonValue document = ParseJson(text);
//   for (const JsonValue& node : document["nodes"].items()) Add(node["name"].Text(), node["mesh"].Index());
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "kernel/object/object.h"

namespace kvn::kernel {

class JsonValue {
 public:
  using Array = std::vector<JsonValue>;
  using Object = std::map<std::string, JsonValue, std::less<>>;

  std::variant<std::monostate, bool, double, std::string, Array, Object> value;

  const JsonValue& operator[](std::string_view name) const;
  const JsonValue& operator[](size_t i) const;
  const Array& items() const;
  const Object& members() const;
  explicit operator bool() const { return value.index() != 0; }

  bool Bool() const;
  double NumberOr(double otherwise) const;
  // A whole number from 0 on; kNoIndex for anything else.
  uint32_t Index() const;
  const std::string& Text() const;
};
// Throws ReadFailure for malformed text.
JsonValue ParseJson(std::string_view text);

}  // namespace kvn::kernel
