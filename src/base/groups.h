// Things that hang together, known by their numbers: which of them are one group.
#pragma once

#include <cstddef>
#include <numeric>
#include <vector>

namespace kvn {

class Groups {
 public:
  explicit Groups(size_t count = 0) : next_(count) { std::iota(next_.begin(), next_.end(), size_t{0}); }

  size_t size() const { return next_.size(); }
  // One more, in a group of its own; its number.
  size_t Add() {
    next_.push_back(next_.size());
    return next_.size() - 1;
  }

  // The member that stands for the whole group, until this is joined to another.
  size_t Of(size_t member) {
    while (next_[member] != member) member = next_[member] = next_[next_[member]];
    return member;
  }
  bool AreOne(size_t a, size_t b) { return Of(a) == Of(b); }
  // That of the second stands for both.
  void Join(size_t a, size_t b) { next_[Of(a)] = Of(b); }

 private:
  std::vector<size_t> next_;  // of its group, or the member itself
};

}  // namespace kvn
