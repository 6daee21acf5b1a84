#include "kernel/formats/load_budget.h"

#include <algorithm>

#include "kernel/formats/formats.h"
#include "kernel/model/scene_size.h"

namespace kvn::kernel {

void Quota::Take(size_t count) {
  if (count > left()) throw ReadFailure{ReadStatus::TooBig};
  taken_ += count;
}

// An assembly spends hundreds of bytes on each of its nodes, a packed triangle less than one.
void LoadBudget::Add(const std::string& path, size_t size) {
  if (!path.empty() && !known_.insert(path).second) return;
  size_ += size;
  unpacked.Grow(size);
  nodes.Raise(std::min(kMostNodes, 50'000 + size_ / 10));
  corners.Raise(5'000'000 + 8 * size_);
  keys.Raise(1'000'000 + size_);
  pixels.Raise((size_t{1} << 25) + 100 * size_);
}

}  // namespace kvn::kernel
