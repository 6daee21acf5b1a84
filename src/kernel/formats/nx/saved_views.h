// The views of the model that designers keep in an NX part.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "kernel/formats/nx/object_store.h"
#include "kernel/markup/view.h"
#include "kernel/model/part_definition.h"

namespace kvn::kernel::nx {

struct StoredView {
  Ref<View> view;
  std::vector<size_t> members;  // objects that it shows
  bool has_section = false;
};

// Those that the system makes for every part are left out, unless they show annotations. What can't be read is reported.
std::vector<StoredView> ReadSavedViews(const ObjectStore& store);

using Rooms = std::unordered_map<const AnnotationEntity*, Box>;
// Some windows are older than what they should show: those of a template, and of views that got notes beside the model
// later. These views get one around all that they have.
void FitOutdatedViews(PartDefinition& part, const Rooms& rooms);

// The axes of what is seen or written; throws ReadFailure.
Placement ReadAxes(const ObjectStore& store, size_t matrix);

bool IsAnnotation(std::string_view kind);

}  // namespace kvn::kernel::nx
