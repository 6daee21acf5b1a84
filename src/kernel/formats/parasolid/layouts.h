// Which fields the nodes of a transmit file have. That changes with the version of the modeller: newer files say how
// theirs differ from those of version 13, older ones only name their version.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace kvn::kernel {

// A field's name, as what tells it from others.
class FieldName {
 public:
  consteval FieldName(const char* name) : hash_(HashOf(name)) {}
  static constexpr FieldName Of(std::string_view name) { return FieldName(HashOf(name)); }
  bool operator==(const FieldName&) const = default;

 private:
  explicit constexpr FieldName(uint32_t hash) : hash_(hash) {}
  static constexpr uint32_t HashOf(std::string_view name) {
    uint32_t hash = 2166136261;
    for (const char c : name) hash = (hash ^ static_cast<unsigned char>(c)) * 16777619;
    return hash;
  }

  uint32_t hash_;
};

struct NodeField {
  static constexpr char kAbsent = '-';  // the file says how many values there are, but not which

  FieldName name = "";
  char type = 0;
  uint32_t count = 1;  // 0: as often as the node says
  uint32_t at = 0;     // its first number among those of the node

  // How many numbers one of its kind has; 0 for unknown kinds.
  uint32_t Size() const;
};

struct NodeLayout {
  uint16_t type = 0;
  std::vector<NodeField> fields;

  void Add(NodeField field);
  bool IsVariable() const { return !fields.empty() && fields.back().count == 0; }
  const NodeField* Find(FieldName name) const;
};

// The layout of a type in a version of the schema; nothing where that has no such nodes, or nobody knows them.
std::optional<NodeLayout> LayoutOf(uint16_t type, int version);
// The versions that changed any of them.
std::span<const int> LayoutChanges();
constexpr int kBaseVersion = 13006;  // which newer files refer to

// Whether nodes of a type belong to what hosts of the modeller see. These may have fields of their own.
bool IsVisible(uint16_t type);

}  // namespace kvn::kernel
