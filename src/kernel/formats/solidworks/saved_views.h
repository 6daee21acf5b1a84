// The views that designers keep, and the planes in which they write.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::solidworks {

struct Orientation {  // in which designers write: "*Front", "Notes Area"
  std::string name;
  uint32_t number = 0;
  Placement pose;
};

struct SavedView {
  std::string name;
  std::set<uint32_t> orientations;
  Placement pose;
};

std::vector<Orientation> OrientationsIn(std::string_view drawings);
std::vector<SavedView> SavedViewsIn(std::string_view drawings);
// How the part was seen last, which stands before its annotations.
Placement LastPoseIn(std::string_view drawings);

}  // namespace kvn::kernel::solidworks
