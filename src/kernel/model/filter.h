// A filter says which layers and entities of a model are shown.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/model/references.h"
#include "kernel/object/entity.h"

namespace kvn::kernel {

class Filter final : public Of<Entity, Kind::Filter> {
 public:
  Filter* Clone() const { return new Filter(*this); }

  bool active = false;
  bool includes_layers = false;  // the listed layers are included, else excluded
  std::vector<uint16_t> layers;
  bool includes_entities = false;
  std::vector<Target> entities;
};

}  // namespace kvn::kernel
