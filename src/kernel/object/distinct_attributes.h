// Lists of attributes in which nothing stands twice, though several tell of the same: an occurrence and its part, say.
#pragma once

#include <unordered_set>

#include "kernel/object/attribute.h"

namespace kvn::kernel {

class DistinctAttributes {
 public:
  // Goes on with a list that nobody else changes meanwhile.
  explicit DistinctAttributes(std::vector<Ref<Attribute>>& list);

  void Add(const Ref<Attribute>& attribute) {
    if (known_.insert(attribute.get()).second) list_.push_back(attribute);
  }

 private:
  struct Hash {
    size_t operator()(const Attribute* attribute) const;
  };
  struct SaySame {
    bool operator()(const Attribute* a, const Attribute* b) const { return *a == *b; }
  };

  std::vector<Ref<Attribute>>& list_;
  std::unordered_set<const Attribute*, Hash, SaySame> known_;
};

}  // namespace kvn::kernel
