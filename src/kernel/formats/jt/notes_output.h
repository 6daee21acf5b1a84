// Annotations and saved views as an element of a JT file.
#pragma once

#include <string>

#include "kernel/markup/view.h"

namespace kvn::kernel::jt {

// Lengths are multiplied. Empty where there is nothing to tell.
std::string NotesElement(const std::vector<Ref<AnnotationEntity>>& annotations, const std::vector<Ref<View>>& views,
                         double factor, int major);

}  // namespace kvn::kernel::jt
