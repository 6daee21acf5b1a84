// What a picture shows of markups: their drawings and those of their leaders, as lines and triangles in the coordinates
// of the model.
#pragma once

#include <array>
#include <span>

#include "kernel/graphics/cascade.h"
#include "kernel/render/renderer.h"

namespace kvn::kernel {

class Markup;

class MarkupCanvas {
 public:
  virtual void DrawLine(std::span<const Vec3> points, Color color) = 0;
  virtual void DrawTriangle(const std::array<Vec3, 3>& corners, Color color) = 0;
  // Before a text is drawn: it runs along x, and its letters stand along y.
  virtual void BeginText(const Matrix4x4& /*placement*/) {}

 protected:
  ~MarkupCanvas() = default;
};

// The markups that the view shows; all of them without a view.
void DrawMarkups(const ModelFile& model, const View* view, const RenderCamera& camera, const RenderOptions& options,
                 MarkupCanvas& canvas);

// One markup as it lies in its part, without hidden leaders. What turns to the viewer is seen from above. The look is
// that of what holds the markup.
void DrawMarkup(const Markup& markup, MarkupCanvas& canvas, const Appearance& look = {});

}  // namespace kvn::kernel
