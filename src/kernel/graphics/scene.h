// How a scene is to be shown: camera, lights, clipping planes, and the styles of what has none of its own.
#pragma once

#include <optional>
#include <vector>

#include "kernel/graphics/light.h"

namespace kvn::kernel {

class SurfacePlane;

struct StylePerType {
  uint16_t style = Graphics::kNone;
  uint32_t type = 0;  // class number of the entities it is for, see kinds.inc
  bool operator==(const StylePerType&) const = default;
};

class SceneDisplayParameters final : public Of<Entity, Kind::SceneDisplayParameters> {
 public:
  SceneDisplayParameters();
  SceneDisplayParameters(const SceneDisplayParameters& other);
  ~SceneDisplayParameters() override;
  SceneDisplayParameters* Clone() const;

  bool is_active = false;
  bool is_absolute = false;
  Ref<kernel::Camera> camera;
  std::vector<Ref<AmbientLight>> lights;
  std::vector<Ref<SurfacePlane>> clipping_planes;
  std::optional<Vec3> rotation_center;
  uint16_t background_style = Graphics::kNone;
  uint16_t default_style = Graphics::kNone;
  std::vector<StylePerType> styles_per_type;
};

}  // namespace kvn::kernel
