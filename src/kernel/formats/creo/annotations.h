// Notes that stand beside a part: what designers wrote there, and what the system says of holes.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "kernel/formats/creo/part_bodies.h"
#include "kernel/formats/creo/sections.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {
class PartDefinition;
}

namespace kvn::kernel::creo {

struct Note {
  std::string name;
  std::vector<std::string> lines;
  Vec3 place;
  int edge = 0;  // where its leader ends; 0 without one
  Element owner;
};

struct Notes {
  std::vector<Note> all;
  Placement seen;     // notes turn to the viewer; this is how he saw them last
  double height = 1;  // of their letters
  std::unordered_set<int> Edges() const;
};

// What can't be read is reported.
Notes ReadNotes(const Sections& sections);

// The part has its items already.
void AddNotes(const Notes& notes, const PartBodies& bodies, const Elements& elements, PartDefinition& part);

}  // namespace kvn::kernel::creo
