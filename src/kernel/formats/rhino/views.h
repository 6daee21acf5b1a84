// Saved views and lights.
#pragma once

#include "kernel/formats/rhino/chunk.h"
#include "kernel/graphics/light.h"
#include "kernel/markup/view.h"

namespace kvn::kernel::rhino {

struct NamedView {
  std::string name;
  Chunk viewport;
  std::optional<Vec3> target;
};
Ref<View> ViewOf(const NamedView& view);  // null where the file doesn't say from where one looks

// Null for lights that are off, or move with the eye.
Ref<AmbientLight> LightOf(Record& record);

}  // namespace kvn::kernel::rhino
