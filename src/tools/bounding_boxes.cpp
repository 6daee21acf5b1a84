#include "tools/bounding_boxes.h"

#include <kvnlibs/draw.h>

#include "frame/convert.h"
#include "kernel/engines/bounding_box.h"
#include "kernel/geometry/error.h"

using namespace kvn;

namespace {

class BoxMaker final : public Viewer {
 public:
  using Viewer::Enter;
  using Viewer::Viewer;

  bool Enter(kernel::RepresentationItem& item, const Where& where) override {
    if (!Viewer::Enter(item, where)) return false;
    try {
      if (!kernel::Is<kernel::ItemSet>(&item)) Extend(box, item, where.place.placement);
    } catch (const kernel::GeometryError&) {  // what can't be drawn needs no room
    }
    return true;
  }
  bool Enter(kernel::Markup& markup, const Where& where) override {
    if (!Viewer::Enter(markup, where)) return false;
    Add(markup.tessellation, where);
    for (const auto& leader : markup.leaders)
      if (where.place.appearance.Below(*leader).IsVisible()) Add(leader->tessellation, where);
    return false;
  }

  kernel::Box box;

 private:
  void Add(const kernel::Ref<kernel::TessellationMarkup>& drawing, const Where& where) {
    constexpr uint8_t kHidden = 1;
    if (drawing && !(drawing->behaviour & kHidden)) Extend(box, *drawing, where.place.placement);
  }
};

template <class T>
KVNResultCode GetBox(KVNEntityHandle entity, KVNBoundingBoxData* box, uint32_t flags) {
  return Enter([&] {
    CheckData(box);
    const Viewer::Options options{(flags & kKVNDrawItems) != 0, (flags & kKVNDrawMarkups) != 0};
    const kernel::Box found = *VisibleBoxOf(Need<T>(entity), options);
    constexpr kernel::Vec3 kFar{1e10, 1e10, 1e10};
    *box = ToHost(found.IsEmpty() ? kernel::Box{kFar, -kFar} : found);
  });
}

}  // namespace

std::optional<kernel::Box> kvn::VisibleBoxOf(kernel::Object& entity, Viewer::Options options) {
  BoxMaker maker(options);
  ModelWalk walk(maker, maker.Walk());
  kernel::Place place;
  if (auto* model = kernel::As<kernel::ModelFile>(&entity)) {
    walk.Visit(*model);
  } else if (auto* occurrence = kernel::As<kernel::ProductOccurrence>(&entity)) {
    place = place.Below(*occurrence);
    place.placement = {};
    walk.Visit(*occurrence, {place, nullptr});
  } else if (auto* part = kernel::As<kernel::PartDefinition>(&entity)) {
    place = place.Below(*part);
    walk.Visit(*part, {place, nullptr});
  } else if (auto* item = kernel::As<kernel::RepresentationItem>(&entity)) {
    place = place.Below(*item);
    place.appearance = {};
    walk.Visit(*item, {place, nullptr});
  } else {
    return {};
  }
  return maker.box;
}

KVNResultCode KVNDrawGetBoundingBox(KVNEntityHandle model_file, KVNBoundingBoxData* box, uint32_t flags) {
  return GetBox<kernel::ModelFile>(model_file, box, flags);
}

KVNResultCode KVNDrawGetPartDefBoundingBox(KVNEntityHandle part, KVNBoundingBoxData* box, uint32_t flags) {
  return GetBox<kernel::PartDefinition>(part, box, flags);
}

KVNResultCode KVNDrawGetRIBoundingBox(KVNEntityHandle item, KVNBoundingBoxData* box, uint32_t flags) {
  return GetBox<kernel::RepresentationItem>(item, box, flags);
}
