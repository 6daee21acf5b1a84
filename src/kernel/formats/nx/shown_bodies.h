// Which of the bodies of an NX part are seen, and in which colours.
#pragma once

#include <vector>

#include "kernel/formats/load_options.h"
#include "kernel/formats/nx/displayed.h"
#include "kernel/formats/shared/neighbours.h"
#include "kernel/graphics/style.h"
#include "kernel/model/items.h"

namespace kvn::kernel::nx {

using Items = std::vector<Ref<RepresentationItem>>;

struct SeenBody {
  DisplayedBody mesh;
  std::optional<Color> color;
  float alpha = 1;
  bool is_hidden = false, is_removed = false;
};

// What was seen has a mesh. Other bodies were steps on the way, and some of those seen exist as meshes only: these are
// read then. The unit is that of the part, in millimetres.
Items ShownItems(const Items& items, std::vector<SeenBody> seen, const Source& source, const LoadOptions& options,
                 double unit);

}  // namespace kvn::kernel::nx
