// Colours, transparency, layers and visibility as a STEP file gives them, and the names of its bodies.
#pragma once

#include <map>
#include <unordered_map>
#include <vector>

#include "kernel/formats/shape_items.h"
#include "kernel/formats/step/step_file.h"

namespace kvn::kernel {

struct StepLooks {
  using Entity = const Standard_Transient*;
  // A component deep in the assembly that looks different in one place only: the uses that lead to it, the last first.
  struct Place {
    std::vector<Entity> uses;
    Look look;
  };

  ShapeNotes shapes;
  std::unordered_map<Entity, Look> uses;                  // of products in assemblies
  std::unordered_map<Entity, std::vector<Place>> places;  // by last use
  std::map<std::string, uint16_t> layers;
};

StepLooks ReadLooks(const StepFile& file, const StepOptions& options);

}  // namespace kvn::kernel
