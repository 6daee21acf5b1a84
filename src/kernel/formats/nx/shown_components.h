// What an NX assembly shows and hides of its components, however deep they lie: the assembly at the top has the last word.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel {
class ProductOccurrence;
}

namespace kvn::kernel::nx {

struct ShownComponent {
  Matrix4x4 place;  // in the assembly, in its unit; parts in another unit are scaled
  bool is_hidden = false;
  std::optional<Color> color = {};  // nothing: as its parts

  bool operator==(const ShownComponent&) const = default;
};

std::vector<ShownComponent> ReadShownComponents(std::string_view section, const std::vector<Color>& palette);

// Components are told by their places. Where several stand at the same one, only what all have in common counts. The unit is
// that of the assembly, in millimetres.
void ShowWithin(ProductOccurrence& assembly, const std::vector<ShownComponent>& shown, double unit);

}  // namespace kvn::kernel::nx
