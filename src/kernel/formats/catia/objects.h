// What the containers of a document list: of a product its components, where they stand, and what designers wrote of
// them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace kvn::kernel::catia {

enum class ValueKind : uint8_t { Real = 7, Byte = 10, Parameter = 11, Text = 18, MeasuredReal = 21, LongText = 29 };

struct Property {
  std::string_view name;
  std::string_view text;  // the first, where there are several
  std::vector<double> numbers;
  std::vector<uint32_t> objects;    // others of the container
  std::vector<uint32_t> elsewhere;  // objects of the document's other containers
  ValueKind kind{};                 // of the values
  bool is_list = false;
};

// What a parameter is set to: a number, a text, or one of several choices, which count from 1.
struct Setting {
  std::string_view measure;  // "LENGTH", "Boolean"; empty for none
  std::variant<std::monostate, uint32_t, double, std::string_view> value;
};

struct Object {
  const Property* Find(std::string_view name) const;
  const std::vector<uint32_t>& ObjectsOf(std::string_view name) const;  // none where there is no such property
  std::string_view TextOf(std::string_view name) const;                 // empty where there is none
  std::string_view LookOf(std::string_view name) const;

  uint32_t number = 0;
  std::string_view name;
  uint32_t father = 0;
  // What it is a use of: another object of the container, or one of the document with that number.
  uint32_t prototype = 0, document = 0;
  uint32_t time = 0;      // of the last change of that, in seconds
  uint32_t own_time = 0;  // of its own last change, where its head has that
  uint32_t catalog = 0;   // the document that its kind comes from: of a standard part that itself
  std::vector<Property> properties;
  std::optional<Setting> setting;  // of a parameter
  std::vector<std::pair<std::string_view, std::string_view>> looks;
};

// By their numbers. The texts lie in the container. Throws ReadFailure; what can't be read is left out, as a whole or
// only that piece of an object.
std::vector<Object> ReadObjects(std::string_view container, bool keeps_pieces = false);
const Object* Find(const std::vector<Object>& objects, uint32_t number);

}  // namespace kvn::kernel::catia
