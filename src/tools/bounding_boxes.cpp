// Boxes around entities: those that are stored, and those around what is seen.
#include <kvnlibs/draw.h>
#include <kvnlibs/misc.h>

#include "frame/convert.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/walk/visible_box.h"

using namespace kvn;

namespace {

kernel::Box StoredBoxOf(const kernel::Entity& entity) {
  if (const auto* part = kernel::As<kernel::PartDefinition>(&entity); part && !part->needs_box) return part->box;
  if (const auto* brep = kernel::As<kernel::BrepData>(&entity))
    return brep->given_bounding_box().value_or(kernel::Box());
  return {};
}

template <class T>
KVNResultCode GetBox(KVNEntityHandle entity, KVNBoundingBoxData* box, uint32_t flags) {
  return Enter([&] {
    CheckData(box);
    const kernel::Viewer::Options options{(flags & kKVNDrawItems) != 0, (flags & kKVNDrawMarkups) != 0};
    const kernel::Box found = *kernel::VisibleBoxOf(Need<T>(entity), options);
    constexpr kernel::Vec3 kFar{1e10, 1e10, 1e10};
    *box = ToHost(found.IsEmpty() ? kernel::Box{kFar, -kFar} : found);
  });
}

}  // namespace

// Both answer before the library is initialised too; there are no entities then.

KVNResultCode KVNMiscGetBoundingBox(KVNEntityHandle entity, KVNBoundingBoxData* box) {
  return RunGuarded([&] {
    CheckData(box);
    Reset(*box);
    if (!entity) return;
    const kernel::Box stored = StoredBoxOf(Need<kernel::Entity>(entity, KVN_SUCCESS, KVN_BASE_BAD_ENTITY_TYPE));
    if (!stored.IsEmpty()) *box = ToHost(stored);
  });
}

KVNResultCode KVNMiscComputeBoundingBox(KVNEntityHandle entity, void*, KVNBoundingBoxData* box) {
  return RunGuarded([&] {
    CheckData(box);
    constexpr kernel::Vec3 kOne{1, 1, 1};
    *box = ToHost(kernel::Box{kOne, -kOne});
    if (!entity) return;
    auto& object = Need<kernel::Object>(entity, KVN_SUCCESS, KVN_BASE_BAD_ENTITY_TYPE);
    Require(!kernel::Is<kernel::CoordinateSystem>(&object), KVN_BASE_BAD_ENTITY_TYPE);
    const auto found = kernel::VisibleBoxOf(object, {.items = true, .markups = false});
    Require(found.has_value(), KVN_BASE_BAD_ENTITY_TYPE);
    if (!found->IsEmpty()) *box = ToHost(*found);
  });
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
