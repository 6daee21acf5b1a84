// The annotations and saved views of a node, and what was built to refer to.
#pragma once

#include "kernel/formats/jt/pmi.h"
#include "kernel/formats/load_options.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"

namespace kvn::kernel::jt {

struct Notes {
  std::vector<Ref<AnnotationItem>> items;  // by sketch; null for those that are none
  std::vector<Ref<View>> views;
  std::vector<Ref<RepresentationItem>> construction;
};

// The unit is that of all lengths, in millimetres.
Notes NotesOf(const Pmi& pmi, const LoadOptions& options, double unit);

}  // namespace kvn::kernel::jt
