// The meshes, lines and points of a model's items as shapes of a JT file.
#pragma once

#include <vector>

#include "kernel/formats/jt/shape_output.h"
#include "kernel/formats/scene/materials.h"
#include "kernel/graphics/cascade.h"
#include "kernel/tessellation/mesh_parameters.h"

namespace kvn::kernel::jt {

struct LookedShape {
  uint32_t material;  // of the scene
  Shape shape;
};

struct ItemShapes {
  std::vector<LookedShape> shapes;  // one for each look that the item has
  Vec3 origin;                      // where their points count from
  size_t triangles = 0;
  uint32_t faces = 0;  // that the item has
};

// How an item looks when it is shown; lengths are multiplied. The mesh is the one that it has, or a new one by these
// parameters.
ItemShapes ShapesOf(RepresentationItem& item, const Appearance& appearance, const MeshParameters* mesh, double factor,
                    SceneMaterials& materials, const Scene& scene);

}  // namespace kvn::kernel::jt
