// Texts that designers have put beside the bodies of a part, or the components of an assembly.
#pragma once

#include <vector>

#include "kernel/formats/catia/file.h"
#include "kernel/formats/catia/objects.h"
#include "kernel/markup/markup.h"
#include "kernel/markup/pmi_options.h"
#include "kernel/model/items.h"

namespace kvn::kernel::catia {

// The features tell which texts are still in use, and how far before their view they stand. Leaders end at the items.
// What can't be read is reported.
std::vector<Ref<AnnotationEntity>> ReadAnnotations(const File& file, const std::vector<Object>& features,
                                                   const std::vector<Ref<RepresentationItem>>& items,
                                                   const PmiOptions& options);

}  // namespace kvn::kernel::catia
