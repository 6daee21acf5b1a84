// A body as records of an ACIS text.
#pragma once

#include <string>
#include <vector>

#include "kernel/formats/shared/product_tree.h"

namespace kvn::kernel::acis {

constexpr int kNone = -1;  // no record

// They refer to each other by their places in the file.
class Records {
 public:
  explicit Records(int first) : first_(first) {}

  int Next() const { return first_ + static_cast<int>(texts_.size()); }
  int New() { return texts_.emplace_back(), Next() - 1; }
  void Set(int record, std::string text) { texts_[record - first_] = std::move(text); }
  int Add(std::string text) { return texts_.push_back(std::move(text)), Next() - 1; }

  std::string Take();  // a line for each; those that follow come behind them
  void Drop() { texts_.clear(); }

 private:
  int first_;
  std::vector<std::string> texts_;
};

// "name #"; the other records of the body are added. Throws where a piece can't be written.
std::string WriteBody(const ProductTree::Piece& piece, const std::string& name, int body, Records& records);

}  // namespace kvn::kernel::acis
