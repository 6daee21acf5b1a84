#include "kernel/walk/visible_box.h"

#include "kernel/geometry/error.h"
#include "kernel/model/item_box.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {
namespace {

class BoxMaker final : public Viewer {
 public:
  using Viewer::Enter;
  using Viewer::Viewer;

  bool Enter(RepresentationItem& item, const Where& where) override {
    if (!Viewer::Enter(item, where)) return false;
    try {
      if (!Is<ItemSet>(&item)) Extend(box, item, where.place.placement);
    } catch (const GeometryError&) {  // what can't be drawn needs no room
    }
    return true;
  }
  bool Enter(Markup& markup, const Where& where) override {
    if (!Viewer::Enter(markup, where)) return false;
    Add(markup.tessellation, where);
    for (const auto& leader : markup.leaders)
      if (where.place.appearance.Below(*leader).IsVisible()) Add(leader->tessellation, where);
    return false;
  }

  Box box;

 private:
  void Add(const Ref<TessellationMarkup>& drawing, const Where& where) {
    if (drawing && !IsHidden(*drawing)) Extend(box, *drawing, where.place.placement);
  }
};

}  // namespace

std::optional<Box> VisibleBoxOf(Object& entity, Viewer::Options options) {
  BoxMaker maker(options);
  ModelWalk walk(maker, maker.Walk());
  Place place;
  if (auto* model = As<ModelFile>(&entity)) {
    walk.Visit(*model);
  } else if (auto* occurrence = As<ProductOccurrence>(&entity)) {
    place = place.Below(*occurrence);
    place.placement = {};
    walk.Visit(*occurrence, {place, nullptr});
  } else if (auto* part = As<PartDefinition>(&entity)) {
    place = place.Below(*part);
    walk.Visit(*part, {place, nullptr});
  } else if (auto* item = As<RepresentationItem>(&entity)) {
    place = place.Below(*item);
    place.appearance = {};
    walk.Visit(*item, {place, nullptr});
  } else {
    return {};
  }
  return maker.box;
}

}  // namespace kvn::kernel
