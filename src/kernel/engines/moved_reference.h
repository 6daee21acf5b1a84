// References on topology follow what became of their faces, edges and vertices.
#pragma once

#include <optional>
#include <unordered_map>

#include "kernel/model/references.h"
#include "kernel/topology/history.h"

namespace kvn::kernel {

class ReferenceMover {
 public:
  explicit ReferenceMover(const std::vector<std::shared_ptr<const History>>& histories) : histories_(histories) {}

  // Leaves a reference alone whose body is none of the old ones, or whose items are all gone.
  void Move(ReferenceOnTopology& reference);

 private:
  using Way = std::vector<uint32_t>;  // positions that lead to an item, as in a reference
  struct Follower {
    BrepData* body;
    Way way;
  };
  using Places = std::unordered_map<const BrepData*, std::unordered_map<uint32_t, std::vector<History::Place>>>;

  void ReadHistories();
  static const std::vector<History::Place>& At(const Places& places, const BrepData& body, uint32_t position);
  std::vector<Follower> FollowersOf(const BrepData& body, Kind kind, const Way& way) const;
  std::vector<Follower> FollowersOfEdge(const BrepData& body, const Way& way) const;

  const std::vector<std::shared_ptr<const History>>& histories_;
  bool has_read_ = false;
  Places faces_, edges_, vertices_;
};

}  // namespace kvn::kernel
