// The nodes of a transmit file that is being written. They point at each other by their numbers, and may do so before
// the other one is complete.
//
//   const uint32_t point = nodes.Add(NodeType::Point, {{"pvec", place}});
//   nodes.Set(vertex, {"point", point});
#pragma once

#include <array>
#include <gp_XYZ.hxx>
#include <initializer_list>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "kernel/formats/parasolid/layouts.h"

namespace kvn::kernel::parasolid {

// What modellers of these files keep to, in metres: points that are closer are one, and a part lies within half the size
// of its origin.
constexpr double kLinearResolution = 1e-8, kSizeOfSpace = 1000;

class WrittenNodes {
 public:
  struct Value {
    template <class T>
    requires std::is_arithmetic_v<T> Value(T number) : numbers{static_cast<double>(number)} {}
    Value(const gp_XYZ& vector) : numbers{vector.X(), vector.Y(), vector.Z()}, count(3) {}

    std::array<double, 3> numbers;
    uint32_t count = 1;
  };
  struct Field {
    FieldName name;
    Value value;
  };

  // Pointers lead nowhere at first, senses are positive, and other numbers aren't set. The last field has so many
  // values where the type leaves that open.
  uint32_t Add(NodeType type, std::initializer_list<Field> fields = {}, size_t repeated = 0);
  // With the values of its last field.
  uint32_t AddArray(NodeType type, const std::vector<double>& values);
  uint32_t AddText(NodeType type, std::string_view text);

  void Set(uint32_t node, const Field& field) { Set(node, field.name, 0, field.value); }
  void Set(uint32_t node, FieldName field, size_t i, const Value& value);
  double Get(uint32_t node, FieldName field) const;

  uint32_t Last() const { return static_cast<uint32_t>(nodes_.size()); }
  // Takes back all that came after a node.
  void Forget(uint32_t last);
  // Tells apart what came after a node, as the contents of one part. Answers the highest number.
  uint32_t Identify(uint32_t last);

  // The whole file, with the name of what wrote it.
  std::string File(bool is_text, std::string_view application) const;

 private:
  struct Record {
    const NodeLayout* layout;
    size_t first;  // of its values
    uint32_t repeated;
  };
  template <class Output>
  void Put(Output& output) const;

  std::unordered_map<NodeType, std::unique_ptr<NodeLayout>> layouts_;
  std::vector<Record> nodes_;  // the first has number 1
  std::vector<double> values_;
};

}  // namespace kvn::kernel::parasolid
