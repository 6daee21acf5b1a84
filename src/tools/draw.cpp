// Drawing a model through the functions of the host.
#include <kvnlibs/draw.h>

#include "frame/entry.h"
#include "kernel/geometry/error.h"
#include "kernel/walk/viewer.h"
#include "tools/painter.h"

using namespace kvn;

namespace {

using kernel::Matrix4x4;

// An item without tessellation gets one.
void DrawItem(const Painter& painter, kernel::RepresentationItem& item, const char* name,
              const kernel::Appearance& appearance, bool keep_tessellation) {
  const bool is_made = !item.tessellation() && item.Tessellate({});
  if (const kernel::Tessellation* tessellation = item.tessellation())
    painter.Draw(*tessellation, item, name, appearance);
  if (is_made && !keep_tessellation) item.SetTessellation(nullptr);
}

void DrawMarkup(const Painter& painter, const kernel::Markup& markup, const kernel::Appearance& appearance) {
  painter.Call(&KVNDrawCallbacksData::m_pfnBeginEntity, uint32_t{kKVNDrawMarkup}, markup.name().c_str(), 0u);
  if (markup.tessellation) painter.Draw(*markup.tessellation);
  for (const auto& leader : markup.leaders)
    if (leader->tessellation && appearance.Below(*leader).IsVisible()) painter.Draw(*leader->tessellation);
  painter.Call(&KVNDrawCallbacksData::m_pfnEndEntity, uint32_t{kKVNDrawMarkup});
}

class Drawer final : public kernel::Viewer {
 public:
  Drawer(const Painter& painter, Options options) : kernel::Viewer(options), painter_(painter) {}

  using kernel::Viewer::Enter;
  using kernel::Viewer::Leave;

  bool Enter(kernel::ProductOccurrence& occurrence, const kernel::Where& where) override {
    if (!kernel::Viewer::Enter(occurrence, where)) return false;
    painter_.Call(&KVNDrawCallbacksData::m_pfnBeginEntity, uint32_t{kKVNDrawProductOccurrence},
                  occurrence.name().c_str(), 0u);
    OpenScope(occurrence, where.place.placement);
    return true;
  }
  void Leave(kernel::ProductOccurrence& occurrence, const kernel::Where& where) override {
    CloseScope();
    painter_.Call(&KVNDrawCallbacksData::m_pfnEndEntity, uint32_t{kKVNDrawProductOccurrence});
    kernel::Viewer::Leave(occurrence, where);
  }

  bool Enter(kernel::RepresentationItem& item, const kernel::Where& where) override {
    if (!kernel::Viewer::Enter(item, where)) return false;
    OpenScope(item, where.place.placement);
    if (!kernel::Is<kernel::ItemSet>(&item)) Draw(item, where.place.appearance);
    return true;
  }
  void Leave(kernel::RepresentationItem&, const kernel::Where&) override { CloseScope(); }

  bool Enter(kernel::Markup& markup, const kernel::Where& where) override {
    if (kernel::Viewer::Enter(markup, where)) DrawMarkup(painter_, markup, where.place.appearance);
    return false;
  }

 private:
  struct Scope {
    Matrix4x4 placement;  // of what is inside
    bool is_pushed;
  };

  // One that can't be tessellated is left out.
  void Draw(kernel::RepresentationItem& item, const kernel::Appearance& appearance) {
    try {
      DrawItem(painter_, item, item.name().c_str(), appearance, false);
    } catch (const kernel::GeometryError&) {
    }
  }

  void OpenScope(const kernel::Entity& entity, const Matrix4x4& placement) {
    const Matrix4x4 around = scopes_.empty() ? Matrix4x4() : scopes_.back().placement;
    const kernel::Transformation* const location = LocationOf(entity);
    Matrix4x4 own = location ? location->ToMatrix() : Matrix4x4();
    const bool is_moved = own * around != placement;  // by a reference
    if (is_moved) own = placement * around.Inverse();
    scopes_.push_back({placement, location || is_moved});
    if (scopes_.back().is_pushed) painter_.PushMatrix(own);
  }
  void CloseScope() {
    if (scopes_.back().is_pushed) painter_.PopMatrix();
    scopes_.pop_back();
  }

  const Painter& painter_;
  std::vector<Scope> scopes_;
};

Painter NeedPainter() {
  Require(DrawingFunctions(), KVN_ERROR);
  return Painter(*DrawingFunctions());
}

kernel::Appearance AppearanceOf(KVNEntityHandle cascaded_attributes) {
  const auto* const attributes = NeedOrNull<kernel::CascadedAttributes>(cascaded_attributes);
  return attributes ? attributes->appearance : kernel::Appearance();
}

}  // namespace

KVNResultCode KVNDraw(KVNEntityHandle model_file, uint32_t flags) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    const Painter painter = NeedPainter();
    Drawer drawer(painter, {(flags & kKVNDrawItems) != 0, (flags & kKVNDrawMarkups) != 0});
    kernel::ModelWalk(drawer, drawer.Walk()).Visit(model);
  });
}

KVNResultCode KVNDrawRepresentationItem(KVNEntityHandle item, KVNEntityHandle cascaded_attributes) {
  return Enter([&] {
    if (!item) return;
    const Painter painter = NeedPainter();
    DrawItem(painter, Need<kernel::RepresentationItem>(item), nullptr, AppearanceOf(cascaded_attributes), true);
  });
}

KVNResultCode KVNDrawMarkup(KVNEntityHandle markup, KVNEntityHandle cascaded_attributes) {
  return Enter([&] {
    const Painter painter = NeedPainter();
    const auto& entity = Need<kernel::Markup>(markup);
    const kernel::Appearance appearance = AppearanceOf(cascaded_attributes).Below(entity);
    if (appearance.IsVisible()) DrawMarkup(painter, entity, appearance);
  });
}
