// The colours of the bodies in an NX part.
#pragma once

#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kernel/graphics/style.h"

namespace kvn::kernel::nx {

// The background and 216 colours, which have numbers from 1 on.
std::vector<Color> ReadPalette(std::string_view model);

class BodyColors {
 public:
  // The first stream has the colours that the part may use, the second the objects that use them: it has to outlive
  // this. Nothing has a colour without them.
  BodyColors(std::string_view model, std::string_view objects);

  // Of an object by its number. Of a body whose faces have colours of their own, that of most of it.
  std::optional<Color> Of(uint32_t body) const;

 private:
  std::vector<Color> palette_;
  std::unordered_map<uint32_t, std::string_view> objects_;
};

}  // namespace kvn::kernel::nx
