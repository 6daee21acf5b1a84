// What markups mean, in properties that stand with them in a file: the words of a frame, the numbers of a dimension.
#pragma once

#include <span>

#include "kernel/formats/jt/pmi.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel::jt {

// The factor leads from lengths of the model to those of the file.
PmiProperties MeaningOf(const Markup& markup, double factor = 1);
// Null where the properties come from another system.
Ref<Markup> MarkupFrom(const PmiProperties& properties);
// What follows the meaning; all of them where the file has none of ours.
std::span<const PmiProperties::value_type> BesideMeaning(const PmiProperties& properties);
// Of a sketch, where the file has texts for programs rather than drawn ones.
std::vector<std::string> StatedTexts(const PmiProperties& properties);

}  // namespace kvn::kernel::jt
