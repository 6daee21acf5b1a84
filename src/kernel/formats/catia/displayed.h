// What a part looks like on the screen: a mesh for each body that is shown, and the curves and points between them.
#pragma once

#include <string>
#include <vector>

#include "kernel/formats/catia/scene.h"
#include "kernel/formats/load_budget.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/model/items.h"

namespace kvn::kernel::catia {

struct DisplayedBody {
  uint32_t owner;                // the number of the feature that it shows
  uint32_t body;                 // the modeller's number of the body
  Ref<PolyBrepModel> item;       // in millimetres; its mesh has a face for each face of the body, in the body's order
  std::vector<uint32_t> points;  // of the mesh, as the file counts them
  std::string edges;             // what the scene says of them; empty for a mesh that stands for itself
  std::string geometry;          // its simple surfaces and curves, where these stand in the scene
};

// Sketches are left out.
std::vector<DisplayedBody> ReadDisplayedBodies(const std::vector<DisplayedNode>& scene, LoadBudget& budget,
                                               Losses& losses);
std::vector<Ref<RepresentationItem>> ReadDisplayedLines(const std::vector<DisplayedNode>& scene, LoadBudget& budget,
                                                        Losses& losses);

}  // namespace kvn::kernel::catia
