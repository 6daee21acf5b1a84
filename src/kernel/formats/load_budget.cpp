#include "kernel/formats/load_budget.h"

#include <algorithm>

#include "kernel/formats/formats.h"
#include "kernel/model/scene_size.h"

namespace kvn::kernel {

void Quota::Take(size_t count) {
  if (count > left()) throw ReadFailure{ReadStatus::TooBig};
  taken_ += count;
}

// An assembly spends hundreds of bytes on each of its nodes, or dozens where it is packed, and a triangle may take less
// than one. At the limit of any of these, a file of 8 MB takes less than a gigabyte.
void LoadBudget::Add(const std::string& path, size_t size) {
  if (!path.empty() && !known_.insert(path).second) return;
  size_ += size;
  unpacked.Grow(size / 5);  // whole files shrink less than the pieces for which an allowance is made
  nodes.Raise(std::min(kMostNodes, 50'000 + size_ / 20));
  corners.Raise(5'000'000 + 2 * size_);
  keys.Raise(1'000'000 + size_);
  pixels.Raise((size_t{1} << 25) + 20 * size_);
}

}  // namespace kvn::kernel
