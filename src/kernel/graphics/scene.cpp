#include "kernel/graphics/scene.h"

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

SceneDisplayParameters::SceneDisplayParameters() = default;
SceneDisplayParameters::SceneDisplayParameters(const SceneDisplayParameters&) = default;
SceneDisplayParameters::~SceneDisplayParameters() = default;
SceneDisplayParameters* SceneDisplayParameters::Clone() const { return new SceneDisplayParameters(*this); }

}  // namespace kvn::kernel
