// The annotations and saved views of an NX part.
#pragma once

#include <utility>
#include <vector>

#include "kernel/formats/load_options.h"
#include "kernel/formats/nx/saved_views.h"
#include "kernel/formats/nx/subjects.h"
#include "kernel/markup/view.h"

namespace kvn::kernel::nx {

struct Annotations {
  std::vector<Ref<AnnotationEntity>> items;
  std::vector<Ref<View>> views;
  Rooms rooms;  // of the items
  std::vector<std::pair<Ref<Markup>, std::vector<StoredPiece>>> subjects;
};

// What can't be read is reported. The palette has the colours that objects may have.
Annotations ReadAnnotations(const ObjectStore& store, const PmiOptions& options, const std::vector<Color>& palette);

}  // namespace kvn::kernel::nx
