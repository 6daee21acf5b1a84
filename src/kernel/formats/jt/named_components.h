// Components by the names that annotations and views have for them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace kvn::kernel {

class ProductOccurrence;

}  // namespace kvn::kernel

namespace kvn::kernel::jt {

class NamedComponents {
 public:
  using Path = std::vector<ProductOccurrence*>;  // from below the top on; empty for the top itself

  explicit NamedComponents(const ProductOccurrence& top) : top_(top) {}

  // Nothing for a name that nobody there has.
  std::optional<Path> Find(std::string_view name);

 private:
  using Children = std::unordered_map<std::string, ProductOccurrence*>;

  std::optional<Path> FollowChain(std::string_view chain);
  const Children& ChildrenOf(const ProductOccurrence& occurrence);
  void FindAll();

  const ProductOccurrence& top_;
  std::unordered_map<const ProductOccurrence*, Children> children_;
  // By name the first that has it, and who has that as a child.
  Children all_;
  std::unordered_map<const ProductOccurrence*, ProductOccurrence*> fathers_;
};

}  // namespace kvn::kernel::jt
