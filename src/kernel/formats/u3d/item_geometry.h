// The meshes, lines and points of a model's items as resources of a U3D file.
#pragma once

#include "kernel/formats/scene/materials.h"
#include "kernel/formats/u3d/resource.h"
#include "kernel/graphics/cascade.h"

namespace kvn::kernel::u3d {

// What the elements of one shading look like.
struct Look {
  uint32_t material = kNoIndex;  // of the scene
  bool has_texture = false, has_colors = false;
  bool operator==(const Look&) const = default;
};

struct ItemGeometry {
  Resource resource;
  std::vector<Look> looks;  // of each shading
  Vec3 origin;              // where its positions count from, as long as they are
};

// The geometry of an item; without elements when it shows nothing. The look is that of a visible item; lengths are
// multiplied.
ItemGeometry GeometryOf(RepresentationItem& item, const Appearance& appearance, const MeshParameters* mesh,
                        double factor, SceneMaterials& materials, const Scene& scene);

}  // namespace kvn::kernel::u3d
