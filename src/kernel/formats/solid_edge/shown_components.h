// What a Solid Edge assembly shows and hides, however deep it lies: the assembly at the top has the last word.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace kvn::kernel {
class ProductOccurrence;
}

namespace kvn::kernel::solid_edge {

// Each component stands before those within it.
struct ShownComponent {
  size_t depth = 0;  // 1 for those of the assembly itself
  uint32_t number = 0;
  bool is_hidden = false;
};

// Nothing where the stream is damaged or unknown.
std::optional<std::vector<ShownComponent>> ReadShownComponents(std::string_view stream);

void ShowWithin(ProductOccurrence& assembly, const std::vector<ShownComponent>& components);

}  // namespace kvn::kernel::solid_edge
