// Texts that designers have put beside the bodies of a part, or the components of an assembly, and how these are seen.
#pragma once

#include <vector>

#include "kernel/formats/catia/file.h"
#include "kernel/formats/catia/objects.h"
#include "kernel/markup/pmi_options.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"

namespace kvn::kernel::catia {

struct Annotations {
  std::vector<Ref<AnnotationEntity>> items;
  std::vector<Ref<View>> views;  // those that they are written in, and how the model was last seen
};

// The features tell which texts are still in use, how far before their view they stand, and what that is called. Leaders
// end at the items. What can't be read is reported.
Annotations ReadAnnotations(const File& file, const std::vector<Object>& features,
                            const std::vector<Ref<RepresentationItem>>& items, const PmiOptions& options,
                            bool with_last_view);

}  // namespace kvn::kernel::catia
