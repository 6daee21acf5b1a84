// Elements of a model that its author offers to others under a name.
#pragma once

#include <vector>

#include "kernel/model/references.h"

namespace kvn::kernel {

class Publication final : public Of<Entity, Kind::Publication> {
 public:
  std::vector<Ref<PublicationLinkedItem>> linked_items;
};

class PublicationSet final : public Of<Entity, Kind::PublicationSet> {
 public:
  std::vector<Ref<Publication>> publications;
};

}  // namespace kvn::kernel
