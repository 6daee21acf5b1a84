// Pictures of models, drawn without any display: the same on every machine.
#pragma once

#include <optional>

#include "kernel/geometry/vector.h"
#include "kernel/pictures/picture.h"

namespace kvn::kernel {

class ModelFile;
class View;

struct RenderCamera {
  Vec3 position, target, up{0, 0, 1};
  bool orthographic = true;
  // What the smaller side of the picture shows: units of the model, or degrees for perspective.
  double extent = 1;
};

struct RenderOptions {
  uint32_t width = 0, height = 0;
  Color background{1, 1, 1};
  enum Faces { Shaded, Transparent, Plain, None } faces = Shaded;  // plain ones only hide what is behind them
  bool edges = false;
  // The half on the eye's side of the plane is away.
  struct Section {
    Vec3 origin, normal;
  };
  std::optional<Section> section{};
};

// With a view of the model, only what the view shows.
PixelRows Render(const ModelFile& model, const RenderCamera& camera, const RenderOptions& options,
                 const View* view = nullptr);

}  // namespace kvn::kernel
