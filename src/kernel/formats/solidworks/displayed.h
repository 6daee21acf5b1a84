// What SolidWorks drew of a part when it was saved.
#pragma once

#include <string_view>
#include <unordered_set>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::solidworks {

// The points of the meshes that were drawn. Those of hidden bodies aren't among them.
class DrawnPoints {
 public:
  explicit DrawnPoints(std::string_view lists);

  bool empty() const { return cells_.empty(); }
  bool Has(Vec3 point) const;  // in metres, with a tolerance

 private:
  std::unordered_set<uint64_t> cells_;
};

}  // namespace kvn::kernel::solidworks
