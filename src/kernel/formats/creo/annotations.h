// Notes that stand beside a part or an assembly: what designers wrote there, and what the system says of holes.
#pragma once

#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "kernel/formats/creo/part_bodies.h"
#include "kernel/formats/creo/sections.h"
#include "kernel/formats/load_budget.h"
#include "kernel/markup/markup.h"
#include "kernel/markup/pmi_options.h"
#include "kernel/model/items.h"

namespace kvn::kernel::creo {

struct Note {
  std::string name;
  std::vector<std::string> lines;
  std::optional<Vec3> place;  // nothing where it is shown in lists only
  Element owner;
  int edge = 0;                     // where its leader ends; 0 without one
  bool has_unknown_leader = false;  // to something else
};

struct Notes {
  std::vector<Note> all;
  Placement seen;     // notes turn to the viewer; this is how he saw them last
  double height = 1;  // of their letters
  std::unordered_set<int> Edges() const;
};

// What can't be read is reported.
Notes ReadNotes(const Sections& sections);

// They lead to the edges at which they point, and to the faces of the features that they are about.
std::vector<Ref<AnnotationEntity>> AnnotationsFrom(const Notes& notes, const PartBodies& bodies,
                                                   const std::vector<Ref<RepresentationItem>>& items,
                                                   const Elements& elements, const PmiOptions& options, Quota& nodes);

}  // namespace kvn::kernel::creo
