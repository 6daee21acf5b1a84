// The lines from annotations to what they are about.
#pragma once

#include <unordered_map>
#include <vector>

#include "kernel/formats/nx/object_store.h"

namespace kvn::kernel::nx {

class Leaders {
 public:
  explicit Leaders(const ObjectStore& store);

  const std::vector<size_t>& Of(size_t annotation) const;
  // From the annotation to what it points at. Throws ReadFailure.
  std::vector<Vec3> LineOf(size_t leader) const;

 private:
  Vec3 PointOf(size_t object) const;

  const ObjectStore& store_;
  std::unordered_map<size_t, std::vector<size_t>> leaders_;  // by annotation
};

}  // namespace kvn::kernel::nx
