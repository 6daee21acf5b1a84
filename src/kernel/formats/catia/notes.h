// Texts that designers have put into a part, each with a line to what it is about.
#pragma once

#include <vector>

#include "kernel/formats/catia/file.h"
#include "kernel/markup/markup.h"
#include "kernel/markup/pmi_options.h"

namespace kvn::kernel::catia {

// Reports annotations of other kinds.
std::vector<Ref<AnnotationEntity>> ReadNotes(const File& part, const PmiOptions& options);

}  // namespace kvn::kernel::catia
