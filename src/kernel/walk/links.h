// Everything by which something in a model points at something else in it: links of markups, leaders, views and
// occurrences, filters, supports of curves.
#pragma once

#include <functional>

#include "kernel/object/object.h"

namespace kvn::kernel {

class ModelFile;

// Asks for each link, once, where it leads from now on: an answer other than its target turns it there. References on
// topology are targets too; the function may change them.
void RedirectLinks(const ModelFile& model, const std::function<Object*(Object*)>& successor);

}  // namespace kvn::kernel
