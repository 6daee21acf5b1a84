// Colours, transparency, layers and visibility as a STEP file gives them, and the names of its bodies.
#pragma once

#include <STEPConstruct_Styles.hxx>
#include <StepVisual_StyledItem.hxx>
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

// What a styled item says itself. Nothing when it has no colours; the flag tells whether it styles a component.
std::optional<Look> LookOf(const STEPConstruct_Styles& styles, const Handle(StepVisual_StyledItem)& item,
                           bool* is_component = nullptr);

}  // namespace kvn::kernel
