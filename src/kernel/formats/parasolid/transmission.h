// The nodes of a transmit file: numbered records that point at each other.
#pragma once

#include <gp_Pnt.hxx>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kernel/formats/parasolid/layouts.h"

namespace kvn::kernel::parasolid {

class Transmission;

// One node, or none: then every field is null. Numbers that aren't set are NaN.
class Node {
 public:
  Node() = default;
  explicit operator bool() const { return layout_ != nullptr; }
  bool operator==(const Node& other) const { return index_ == other.index_; }

  uint32_t index() const { return index_; }
  NodeType type() const { return layout_ ? layout_->type : NodeType(); }

  size_t Count(FieldName field) const;  // of its values
  double Number(FieldName field, size_t i = 0) const;
  int Whole(FieldName field, size_t i = 0) const;    // 0 when it isn't set
  char Letter(FieldName field, size_t i = 0) const;  // likewise
  bool IsPositive() const { return Letter("sense") != '-'; }
  gp_XYZ Triple(FieldName field, size_t i = 0) const;
  std::string Text(FieldName field) const;  // as UTF-8
  Node To(FieldName field, size_t i = 0) const;

 private:
  friend class Transmission;
  std::pair<const NodeField*, size_t> Find(FieldName field) const;  // and how many values it has

  const Transmission* file_ = nullptr;
  const NodeLayout* layout_ = nullptr;
  const double* values_ = nullptr;
  uint32_t repeated_ = 0;  // values of the last field
  uint32_t index_ = 0;
};

class Transmission {
 public:
  // Throws ReadFailure.
  explicit Transmission(std::string_view content);
  Transmission(const Transmission&) = delete;

  Node Root() const { return At(1); }
  Node At(uint32_t index) const;                 // none where a file says nothing of it
  std::vector<Node> AllOf(NodeType type) const;  // by their numbers
  size_t Size() const { return nodes_.size(); }

  // The nodes that follow each other, until there is none or one comes again. Damaged files lead in circles: then this
  // throws Unreadable at some time.
  std::vector<Node> Chain(Node first, FieldName next) const;

  bool IsWhole() const { return is_whole_; }  // it has come to its end

 private:
  template <class Input>
  friend class NodeReader;
  Transmission() = default;
  template <class Input>
  void Read(const Input& content);

  struct Record {
    const NodeLayout* layout;
    size_t first;  // of its values
    uint32_t repeated;
  };

  std::unordered_map<NodeType, std::unique_ptr<NodeLayout>> layouts_;
  std::unordered_map<uint32_t, Record> nodes_;
  std::vector<double> values_;
  bool is_whole_ = false;
  mutable size_t steps_ = 0;
};

}  // namespace kvn::kernel::parasolid
