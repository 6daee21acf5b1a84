// Sizes of whole scenes.
//
// There is a limit to the number of nodes: a small file can describe an endless one, each level used twice by the next;
// whoever walks, measures or draws the model would never come to an end.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <optional>
#include <vector>

namespace kvn::kernel {

class ModelFile;

inline constexpr size_t kMostNodes = 3'000'000, kMostLevels = 1100;

// Readers and writers go down a scene level by level, on the stack of the host's thread: a small one holds fewer.
size_t MostLevelsHere();

// The number of occurrences at all their places; null for a scene beyond the limits.
std::optional<size_t> NodeCountOf(const ModelFile& model, size_t most = kMostNodes,
                                  size_t most_levels = MostLevelsHere());

// Gives each node of the scene an occurrence of its own where several borrow theirs from one prototype: then the right
// bolt can be picked without the left one. False, and nothing changes, for a scene beyond the limits.
bool SeparateNodes(ModelFile& model, size_t most = kMostNodes);

// The same for as long as it lives; then the model is as it was. False for a scene beyond the limits.
class SeparatedNodes {
 public:
  explicit SeparatedNodes(ModelFile& model);
  ~SeparatedNodes();
  SeparatedNodes(const SeparatedNodes&) = delete;
  SeparatedNodes& operator=(const SeparatedNodes&) = delete;
  explicit operator bool() const { return is_within_limits_; }

 private:
  std::vector<std::function<void()>> undo_;
  bool is_within_limits_;
};

}  // namespace kvn::kernel
