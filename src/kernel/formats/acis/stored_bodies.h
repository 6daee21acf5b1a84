// ACIS data that lies in files of other formats.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel {

// With what its file says beside it.
struct AcisData {
  std::string_view content;
  double unit = 1;  // of its lengths, in millimetres
  Look look = {};   // of bodies that have none of their own
  // By the numbers that the data has for them.
  std::unordered_map<int, Look> looks_of_faces = {};
  std::unordered_map<int, std::string> names_of_bodies = {};
  std::unordered_set<int> hidden_bodies = {};
  std::unordered_set<int> own_bodies = {};                    // others only helped to build these; empty: all are
  std::unordered_map<int, PartDefinition*> other_parts = {};  // of bodies that belong to those
};

// The unit of the part has so many millimetres. Throws Unreadable for what isn't such data; bodies that can't be read
// are reported.
void AddAcisBodies(const AcisData& data, double unit, PartDefinition& part);

}  // namespace kvn::kernel
