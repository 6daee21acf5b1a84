// What a STEP file says about the looks and names of shapes, as notes on the shapes that were made of it.
#pragma once

#include <map>
#include <unordered_map>
#include <vector>

#include "kernel/formats/load_options.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/formats/step/step_assembly.h"
#include "kernel/formats/step/step_bodies.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

struct StepNotes {
  // A component deep in the assembly that looks different in one place only: the uses that lead to it, the last first.
  struct Place {
    std::vector<int> uses;
    Look look;
    int face = 0;  // the record of the one that looks so; 0 for the whole component
  };

  ShapeNotes shapes;
  std::unordered_map<int, Look> uses;                  // of products in assemblies
  std::unordered_map<int, std::vector<Place>> places;  // by last use
  std::unordered_map<int, Look> drawn;                 // annotations and views
  std::unordered_map<int, std::vector<int>> hidden;    // by saved view, what is hidden in it alone
  std::vector<Layer> layers;
};

// The bodies are those that were made already.
StepNotes ReadNotes(const StepText& text, const StepAssembly& assembly, const StepBodies& bodies,
                    const StepOptions& options);

}  // namespace kvn::kernel
