// The colours of the bodies in an NX part.
#pragma once

#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kernel/formats/nx/object_store.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::nx {

// The background and 216 colours. The objects are those of the model, where somebody knows them.
std::vector<Color> ReadPalette(std::string_view model, const ObjectStore* objects);
std::optional<Color> ColorAt(uint32_t number, const std::vector<Color>& palette);

class BodyColors {
 public:
  // The stream has the objects that use the palette: it has to outlive this. Nothing has a colour without it.
  BodyColors(const std::vector<Color>& palette, std::string_view objects);

  // Of an object by its number. Of a body whose faces have colours of their own, that of most of it.
  std::optional<Color> Of(uint32_t body) const;

 private:
  const std::vector<Color>& palette_;
  std::unordered_map<uint32_t, std::string_view> objects_;
};

}  // namespace kvn::kernel::nx
