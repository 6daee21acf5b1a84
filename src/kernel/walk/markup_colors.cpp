#include "kernel/walk/markup_colors.h"

#include "kernel/graphics/tables.h"
#include "kernel/tessellation/markup_stream.h"
#include "kernel/walk/model_walk.h"

namespace kvn::kernel {
namespace {

class MarkupPainter final : public Visitor {
 public:
  explicit MarkupPainter(uint32_t color) : color_(color) {}

  using Visitor::Enter;
  bool Enter(Markup& markup, const Where&) override {
    Paint(markup.tessellation.get());
    for (const auto& leader : markup.leaders) Paint(leader->tessellation.get());
    return false;
  }
  bool Enter(RepresentationItem&, const Where&) override { return false; }

 private:
  void Paint(TessellationMarkup* drawing) const {
    if (drawing) SetColors(*drawing, color_);
  }

  uint32_t color_;
};

}  // namespace

void SetMarkupColor(ModelFile& model, Color color) {
  MarkupPainter painter(Tables().AddColor(color));
  ModelWalk(painter, {.annotations = true, .views = true}).Visit(model);
}

}  // namespace kvn::kernel
