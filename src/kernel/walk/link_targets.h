// Where the links of markups and views lead in the scene.
#pragma once

#include <unordered_map>
#include <vector>

#include "kernel/model/items.h"
#include "kernel/model/node_names.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

struct Reference {
  const Entity* entity = nullptr;                 // null when there is nothing
  const ProductOccurrence* occurrence = nullptr;  // that shows it
  int face = -1;
  // Of an edge of the entity: face, loop, edge. Of a vertex the end of that edge too, or its point.
  std::vector<uint32_t> edge{};
  bool counts_ends = false;  // the last position is 0 for the start and 1 for the end of the edge itself
};

class ReferenceFinder {
 public:
  explicit ReferenceFinder(const NodeNames& names);

  // What the link leads to. The father shows the markup or view that has it.
  Reference Find(const MarkupLinkedItem& link, const ProductOccurrence* father) const;

 private:
  std::unordered_map<const BrepData*, const Entity*> bodies_;
  // The first occurrence that each one shows in the scene: itself, or the user of a prototype.
  std::unordered_map<const ProductOccurrence*, const ProductOccurrence*> users_;
};

}  // namespace kvn::kernel
